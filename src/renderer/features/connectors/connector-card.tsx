import { useMutation } from '@tanstack/react-query';
import { ChevronRight, Ellipsis, Pencil, Trash2 } from 'lucide-react';
import { Collapsible } from 'radix-ui';
import { toast } from 'sonner';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ConnectorState, ConnectorToolState } from '#shared/mcp/connector.ts';
import { connectorFailureText } from './connector-texts.ts';

interface ConnectorCardProps {
  connector: ConnectorState;
  onEdit: () => void;
}

const refusal = {
  meta: { showsFailure: true },
  onError: (error: Error) => toast.error(connectorFailureText(error)),
};

/** A connector with its state; opened, also with its tools. */
export function ConnectorCard({ connector, onEdit }: ConnectorCardProps) {
  const { mcp } = useRpc();
  const { name, displayName, status, tools } = connector;
  const setEnabled = useMutation({ ...mcp.setServerEnabled.mutationOptions(), ...refusal });
  const remove = useMutation({ ...mcp.removeServer.mutationOptions(), ...refusal });
  const isOn = setEnabled.isPending ? setEnabled.variables.enabled : status !== 'disabled';
  const askToRemove = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('connectors.remove.title', { name: displayName }),
      text: t('connectors.remove.text'),
      action: t('connectors.remove'),
      isDangerous: true,
    });
    if (isAgreed) remove.mutate({ serverName: name });
  };
  return (
    <Collapsible.Root className="rounded-card border border-line bg-raised">
      <div className="flex items-center gap-1 py-2.5 pr-4 pl-2">
        <Collapsible.Trigger
          disabled={tools.length === 0}
          className="group flex min-w-0 flex-1 items-center gap-2 rounded-control px-1 text-left"
        >
          <ChevronRight
            size={16}
            className="text-muted transition-transform group-disabled:invisible group-data-[state=open]:rotate-90"
            aria-hidden
          />
          <span className="min-w-0">
            <span className="block truncate">{displayName}</span>
            <ConnectorStatusLine connector={connector} />
          </span>
        </Collapsible.Trigger>
        <Menu
          align="end"
          entries={[
            { icon: Pencil, label: t('connectors.edit'), onSelect: onEdit },
            {
              icon: Trash2,
              label: t('connectors.remove'),
              isDangerous: true,
              onSelect: () => void askToRemove(),
            },
          ]}
        >
          <IconButton icon={Ellipsis} label={t('connectors.more', { name: displayName })} />
        </Menu>
        <div className="ml-2 flex">
          <Switch
            label={displayName}
            isOn={isOn}
            onChange={(enabled) => {
              // Its credentials came with older data; they are to be looked at first.
              if (status === 'needs-setup') onEdit();
              else setEnabled.mutate({ serverName: name, enabled });
            }}
          />
        </div>
      </div>
      <ConnectorFailureLine connector={connector} />
      <Collapsible.Content className="border-t border-line">
        <ul className="py-2 pr-4 pl-9">
          {tools.map((tool) => (
            <ToolRow key={tool.name} serverName={name} tool={tool} />
          ))}
        </ul>
      </Collapsible.Content>
    </Collapsible.Root>
  );
}

const dots = {
  disabled: 'bg-faint',
  pending: '',
  connected: 'bg-success',
  failed: 'bg-danger',
  'needs-auth': 'bg-warning',
  'needs-setup': 'bg-warning',
};

function ConnectorStatusLine({ connector: { status, tools } }: { connector: ConnectorState }) {
  const count = tools.length;
  return (
    <span className="flex items-center gap-1.5 text-small text-muted">
      {status === 'pending' ? (
        <Spinner size={12} />
      ) : (
        <span className={classNames('mx-0.5 size-2 rounded-full', dots[status])} aria-hidden />
      )}
      {t(`connectors.status.${status}`)}
      {status === 'connected' &&
        ` · ${t(count === 1 ? 'connectors.tool' : 'connectors.tools', { count })}`}
    </span>
  );
}

function ConnectorFailureLine({ connector: { status, failure } }: { connector: ConnectorState }) {
  if (!failure || status === 'disabled') return null;
  return (
    <div className="selectable px-9 pb-3 text-small wrap-anywhere">
      <p className="text-danger">{t(`connectors.failure.${failure.code}`)}</p>
      <p className="line-clamp-3 font-mono text-muted">{failure.message}</p>
    </div>
  );
}

function ToolRow({ serverName, tool }: { serverName: string; tool: ConnectorToolState }) {
  const { mcp } = useRpc();
  const setEnabled = useMutation({ ...mcp.setConnectorToolEnabled.mutationOptions(), ...refusal });
  const { name: toolName, title = toolName, description, enabled } = tool;
  return (
    <li className="flex items-center gap-4 py-1.5">
      <div className="min-w-0 flex-1">
        <p className="truncate">{title}</p>
        {description && <p className="line-clamp-2 text-small text-muted">{description}</p>}
      </div>
      <Switch
        label={title}
        isOn={setEnabled.isPending ? setEnabled.variables.enabled : enabled}
        onChange={(next) => setEnabled.mutate({ serverName, toolName, enabled: next })}
      />
    </li>
  );
}
