import { useMutation } from '@tanstack/react-query';
import { ChevronRight, Ellipsis, Pencil, RotateCw, Trash2 } from 'lucide-react';
import { Collapsible } from 'radix-ui';
import { toast } from 'sonner';
import { cardFrame } from '#renderer/platform/design/card.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { Status, type StatusTone } from '#renderer/platform/design/status.tsx';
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

/** Shows a connector's status and, when expanded, its tools. */
export function ConnectorCard({ connector, onEdit }: ConnectorCardProps) {
  const { mcp } = useRpc();
  const { name, displayName, status, tools } = connector;
  const setEnabled = useMutation({ ...mcp.setServerEnabled.mutationOptions(), ...refusal });
  const remove = useMutation({ ...mcp.removeServer.mutationOptions(), ...refusal });
  const reconnect = useMutation({ ...mcp.reconnectServer.mutationOptions(), ...refusal });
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
    <Collapsible.Root className={cardFrame}>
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
            ...(status === 'disabled' || status === 'needs-setup'
              ? []
              : [
                  {
                    icon: RotateCw,
                    label: t('connectors.reconnect'),
                    onSelect: () => reconnect.mutate({ serverName: name }),
                  },
                ]),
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
              // Its credentials were imported, so the user must review them before enabling it.
              if (status === 'needs-setup') onEdit();
              else setEnabled.mutate({ serverName: name, enabled });
            }}
          />
        </div>
      </div>
      <ConnectorFailureLine connector={connector} />
      <Collapsible.Content className="border-t border-line pl-5">
        <List label={t('connectors.toolsOf', { name: displayName })} isLabelHidden isPlain>
          {tools.map((tool) => (
            <ToolRow key={tool.name} serverName={name} tool={tool} />
          ))}
        </List>
      </Collapsible.Content>
    </Collapsible.Root>
  );
}

const tones: Record<ConnectorState['status'], StatusTone> = {
  disabled: 'off',
  pending: 'busy',
  connected: 'ok',
  unhealthy: 'warning',
  failed: 'error',
  'needs-auth': 'warning',
  'needs-setup': 'warning',
};

function ConnectorStatusLine({ connector: { status, tools } }: { connector: ConnectorState }) {
  return (
    <Status tone={tones[status]}>
      {t(`connectors.status.${status}`)}
      {status === 'connected' && ` · ${t('connectors.tools', { count: tools.length })}`}
    </Status>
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
    <ListRow title={title} text={description}>
      <Switch
        label={title}
        isOn={setEnabled.isPending ? setEnabled.variables.enabled : enabled}
        onChange={(next) => setEnabled.mutate({ serverName, toolName, enabled: next })}
      />
    </ListRow>
  );
}
