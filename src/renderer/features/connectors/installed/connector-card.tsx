import {
  Building2,
  ChevronRight,
  Ellipsis,
  KeyRound,
  LogOut,
  Pencil,
  Plug,
  RotateCw,
  SearchCheck,
  Trash2,
} from 'lucide-react';
import { Collapsible } from 'radix-ui';
import { Button } from '#renderer/platform/design/button.tsx';
import { cardFrame } from '#renderer/platform/design/card.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List } from '#renderer/platform/design/list.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { MarketIcon } from '#renderer/platform/market/market-icon.tsx';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { findConnectorMark } from '../market/connector-marks.ts';
import { handleCustomServerToggle } from './configuration-action.ts';
import { ConnectorFailureLine } from './connector-failure-line.tsx';
import { ConnectorStatusLine } from './connector-status.tsx';
import { ToolRow } from './tool-row.tsx';
import { useConnectorActions } from './use-connector-actions.ts';

/** What the page does for a card, because it needs a dialog. */
export interface ConnectorCardHandlers {
  onEdit: (connector: ConnectorState) => void;
  /** Asks for the keys and other values that the connector needs. */
  onSetUp: (connector: ConnectorState) => void;
  onDiagnose: (connector: ConnectorState) => void;
  onSwitchedOn: (connector: ConnectorState) => void;
  /** Offers the connector to the organisation's market. */
  onSubmit?: (connector: ConnectorState) => void;
}

interface ConnectorCardProps {
  connector: ConnectorState;
  handlers: ConnectorCardHandlers;
}

/** Shows a connector's status and, when expanded, its tools. */
export function ConnectorCard({ connector, handlers }: ConnectorCardProps) {
  const { name, displayName, status, tools, iconUrl, enabled } = connector;
  const actions = useConnectorActions(connector);
  const { setEnabled } = actions;
  const isEnabled = status === 'needs-setup' ? enabled : status !== 'disabled';
  const isOn = setEnabled.isPending ? setEnabled.variables.enabled : isEnabled;

  const act = (isWanted: boolean): void =>
    handleCustomServerToggle(connector, isWanted, {
      setEnabled: (next) =>
        setEnabled.mutate(
          { serverName: name, enabled: next },
          { onSuccess: () => next && handlers.onSwitchedOn(connector) },
        ),
      authenticate: actions.signIn,
      diagnose: () => handlers.onDiagnose(connector),
      openEditForm: () => handlers.onEdit(connector),
      applyGuidedConfiguration: needsValues(connector)
        ? () => handlers.onSetUp(connector)
        : undefined,
    });
  return (
    <Collapsible.Root className={cardFrame}>
      <div className="flex flex-wrap items-center justify-end gap-x-1 gap-y-2 py-2.5 pr-4 pl-2">
        <Collapsible.Trigger
          disabled={tools.length === 0}
          className="group flex min-w-48 flex-1 items-center gap-2 rounded-control px-1 text-left"
        >
          <ChevronRight
            size={16}
            className="shrink-0 text-muted transition-transform group-disabled:invisible group-data-[state=open]:rotate-90"
            aria-hidden
          />
          <MarketIcon
            url={iconUrl}
            fallback={Plug}
            name={displayName}
            mark={findConnectorMark(name)}
          />
          <span className="ml-1 min-w-0">
            <span className="block truncate">{displayName}</span>
            <ConnectorStatusLine connector={connector} />
          </span>
        </Collapsible.Trigger>
        <NextStepButton
          connector={connector}
          onAct={() => act(true)}
          onCancelSignIn={actions.cancelSignIn}
        />
        <ConnectorMenu connector={connector} actions={actions} handlers={handlers} />
        <div className="ml-2 flex">
          <Switch label={displayName} isOn={isOn} onChange={act} />
        </div>
      </div>
      <ConnectorFailureLine
        connector={connector}
        onReconnect={actions.reconnect}
        onDiagnose={() => handlers.onDiagnose(connector)}
        onSetUp={canSetUp(connector) ? () => handlers.onSetUp(connector) : undefined}
      />
      {tools.length > 0 && (
        <Collapsible.Content className="border-t border-line pl-5">
          <List label={t('connectors.toolsOf', { name: displayName })} isLabelHidden isPlain>
            {tools.map((tool) => (
              <ToolRow key={tool.name} serverName={name} tool={tool} />
            ))}
          </List>
        </Collapsible.Content>
      )}
    </Collapsible.Root>
  );
}

/** Connectors from a market, and those that are not configured at all, ask for values instead of a whole form. */
function needsValues({ source, config }: ConnectorState): boolean {
  return source !== 'custom' || (config.type === 'stdio' && !config.command);
}

function canSetUp({ source, hasParameters }: ConnectorState): boolean {
  return hasParameters && (source === 'market' || source === 'enterprise');
}

interface NextStepButtonProps {
  connector: ConnectorState;
  onAct: () => void;
  onCancelSignIn: () => void;
}

/** Offers what the connector needs from the user, if it needs anything. */
function NextStepButton({ connector, onAct, onCancelSignIn }: NextStepButtonProps) {
  const { status, displayName, authLoopBlocked } = connector;
  if (status === 'discovering') {
    return (
      <Button size="small" onClick={onCancelSignIn}>
        {t('connectors.signIn.cancel')}
      </Button>
    );
  }
  if (status !== 'needs-auth' && status !== 'needs-setup') return null;
  const signInStep = authLoopBlocked ? 'connectors.diagnose' : 'connectors.signIn';
  const step = status === 'needs-setup' ? 'connectors.setUp' : signInStep;
  return (
    <Button size="small" kind="primary" onClick={onAct}>
      {t(step)}
      <span className="sr-only"> {displayName}</span>
    </Button>
  );
}

interface ConnectorMenuProps extends ConnectorCardProps {
  actions: ReturnType<typeof useConnectorActions>;
}

function ConnectorMenu({ connector, actions, handlers }: ConnectorMenuProps) {
  const { status, displayName, configurable, removalPath, hasAuthToken, source } = connector;
  const canReconnect = !['disabled', 'needs-setup', 'discovering'].includes(status);
  const { onSubmit } = handlers;
  const entries = [
    configurable && {
      icon: Pencil,
      label: t('connectors.edit'),
      onSelect: () => handlers.onEdit(connector),
    },
    canSetUp(connector) && {
      icon: KeyRound,
      label: t('connectors.parameters.change'),
      onSelect: () => handlers.onSetUp(connector),
    },
    canReconnect && {
      icon: RotateCw,
      label: t('connectors.reconnect'),
      onSelect: actions.reconnect,
    },
    hasAuthToken && {
      icon: LogOut,
      label: t('connectors.signOut'),
      onSelect: actions.signOut,
    },
    canReconnect &&
      status !== 'connected' && {
        icon: SearchCheck,
        label: t('connectors.diagnose'),
        onSelect: () => handlers.onDiagnose(connector),
      },
    source === 'custom' &&
      onSubmit && {
        icon: Building2,
        label: t('connector.enterpriseSubmission.open'),
        onSelect: () => onSubmit(connector),
      },
    removalPath !== null && {
      icon: Trash2,
      label: t('connectors.remove'),
      isDangerous: true,
      onSelect: actions.askToRemove,
    },
  ].filter((entry) => entry !== false && entry !== undefined);
  if (entries.length === 0) return null;
  return (
    <Menu align="end" entries={entries}>
      <IconButton icon={Ellipsis} label={t('connectors.more', { name: displayName })} />
    </Menu>
  );
}
