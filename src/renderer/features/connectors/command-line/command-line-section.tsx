import { Ellipsis, LogOut, RefreshCw, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List } from '#renderer/platform/design/list.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { Status, type StatusTone } from '#renderer/platform/design/status.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type {
  CommandLineTool,
  CommandLineToolAction,
  CommandLineToolStatus,
} from '#shared/cli-connectors/command-line-tool.ts';
import { SignInDialog } from './sign-in-dialog.tsx';
import { isInstalled, toolFailureText, useToolAction } from './use-command-line-tools.ts';

const tones: Record<CommandLineToolStatus, StatusTone> = {
  'not-installed': 'off',
  installing: 'busy',
  checking: 'busy',
  'signed-out': 'warning',
  'signing-in': 'busy',
  ready: 'ok',
  disabled: 'off',
  failed: 'error',
  unsupported: 'off',
};

/** Lists the command-line tools that the agent can use, or could if the user installed them. */
export function CommandLineSection({ tools }: { tools: readonly CommandLineTool[] }) {
  const [signInId, setSignInId] = useState<string>();
  const signIn = tools.find(({ id }) => id === signInId);
  if (tools.length === 0) return null;
  return (
    <div className="mt-8">
      <List label={t('commandTools.title')}>
        {[...tools.filter(isInstalled), ...tools.filter((tool) => !isInstalled(tool))].map(
          (tool) => (
            <ToolRow key={tool.id} tool={tool} onSignIn={() => setSignInId(tool.id)} />
          ),
        )}
      </List>
      {signIn && <SignInDialog tool={signIn} onClose={() => setSignInId(undefined)} />}
    </div>
  );
}

function ToolRow({ tool, onSignIn }: { tool: CommandLineTool; onSignIn: () => void }) {
  const { id, name, description, commands, status, version, account, notice } = tool;
  const action = useToolAction();
  const problem = action.error ? toolFailureText(action.error) : tool.problem;
  const run = (next: CommandLineToolAction): void => action.mutate({ toolId: id, action: next });
  const running = action.isPending ? action.variables.action : undefined;
  const can = (next: CommandLineToolAction): boolean => tool.actions.includes(next);
  const isNew = status === 'not-installed';
  const details = [t(`commandTools.status.${status}`), account, version];
  return (
    <li className="py-2.5 pr-4 pl-4">
      <div className="flex flex-wrap items-center justify-end gap-x-2 gap-y-2">
        <div className="min-w-48 flex-1">
          <p className="truncate">
            {name} <code className="ml-1 text-small text-muted">{commands.join(', ')}</code>
          </p>
          {description && <p className="line-clamp-2 text-small text-muted">{description}</p>}
          <Status tone={running === 'install' ? 'busy' : tones[status]}>
            {details.filter(Boolean).join(' · ')}
          </Status>
        </div>
        {can('install') && (
          <Button size="small" isBusy={running === 'install'} onClick={() => run('install')}>
            {t(isNew ? 'market.install' : 'commandTools.reinstall')}
            <span className="sr-only"> {name}</span>
          </Button>
        )}
        {(can('sign-in') || can('cancel-sign-in')) && (
          <Button size="small" kind="primary" onClick={onSignIn}>
            {t('connectors.signIn')}
            <span className="sr-only"> {name}</span>
          </Button>
        )}
        <ToolMenu tool={tool} onRun={run} />
        {(can('enable') || can('disable')) && (
          <Switch
            label={name}
            isOn={running ? running === 'enable' : can('disable')}
            isDisabled={action.isPending}
            onChange={(isOn) => run(isOn ? 'enable' : 'disable')}
          />
        )}
      </div>
      {problem && (
        <p role="alert" className="selectable mt-1 text-small wrap-anywhere text-danger">
          {problem}
        </p>
      )}
      {notice && status !== 'ready' && <p className="mt-1 text-small text-muted">{notice}</p>}
    </li>
  );
}

interface ToolMenuProps {
  tool: CommandLineTool;
  onRun: (action: CommandLineToolAction) => void;
}

function ToolMenu({ tool: { name, actions }, onRun }: ToolMenuProps) {
  const remove = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('connectors.remove.title', { name }),
      text: t('commandTools.remove.text'),
      action: t('connectors.remove'),
      isDangerous: true,
    });
    if (isAgreed) onRun('remove');
  };
  const entries = [
    actions.includes('update') && {
      icon: RefreshCw,
      label: t('commandTools.update'),
      onSelect: () => onRun('update'),
    },
    actions.includes('sign-out') && {
      icon: LogOut,
      label: t('connectors.signOut'),
      onSelect: () => onRun('sign-out'),
    },
    actions.includes('remove') && {
      icon: Trash2,
      label: t('connectors.remove'),
      isDangerous: true,
      onSelect: () => void remove(),
    },
  ].filter((entry) => entry !== false);
  if (entries.length === 0) return null;
  return (
    <Menu align="end" entries={entries}>
      <IconButton icon={Ellipsis} label={t('connectors.more', { name })} />
    </Menu>
  );
}
