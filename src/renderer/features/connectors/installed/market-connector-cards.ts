/** An application of the hosted provider, as the user has installed it. */
export interface InstalledMarketConnector {
  id: string;
  name: string;
  description?: string;
  iconUrl?: string;
  isPending: boolean;
  ready: boolean;
  enabled: boolean;
  /** Whether this build can run it. */
  runtimeSupported: boolean;
  actionsDisabled: boolean;
  badge?: string;
}

export interface ConnectorCardItem {
  item: {
    id: `connector:${string}`;
    kind: 'connector';
    group: 'market';
    name: string;
    description?: string;
    installed: true;
    pending: boolean;
    iconSource: { url?: string; candidates: string[] };
  };
  open?: () => void;
  connected: boolean;
  presentation: {
    badge?: string;
    primaryAction?: undefined;
    toggle?: {
      checked: boolean;
      label: string;
      disabled: boolean;
      onChange: (checked: boolean) => void;
    };
    remove?: { disabled: boolean; label: string; onClick: () => void; pending: boolean };
  };
}

interface Handlers {
  onOpen: () => void;
  onToggle: (checked: boolean) => void;
  onRemove?: () => void;
  isRemoving?: boolean;
  removeLabel: string;
  /** Whether the application ships an icon for the connector. */
  hasProductIcon: (id: string) => boolean;
}

/** Adds the card of an installed connector to the list. One that cannot run here can only be removed. */
export function buildInstalledMarketConnectorCard(
  cards: ConnectorCardItem[],
  connector: InstalledMarketConnector,
  { onOpen, onToggle, onRemove, isRemoving = false, removeLabel, hasProductIcon }: Handlers,
): void {
  const { id, name, description, iconUrl, isPending, ready, enabled, badge } = connector;
  const { runtimeSupported, actionsDisabled } = connector;
  cards.push({
    item: {
      id: `connector:${id}`,
      kind: 'connector',
      group: 'market',
      name,
      description,
      installed: true,
      pending: isPending,
      iconSource: { url: iconUrl, candidates: hasProductIcon(id) ? [] : [id, name] },
    },
    connected: ready && enabled && runtimeSupported,
    ...(runtimeSupported && { open: onOpen }),
    presentation: {
      badge,
      ...(runtimeSupported && {
        toggle: {
          checked: enabled,
          label: name,
          disabled: isPending || actionsDisabled,
          onChange: onToggle,
        },
      }),
      ...(onRemove && {
        remove: {
          disabled: actionsDisabled,
          label: removeLabel,
          onClick: onRemove,
          pending: isRemoving,
        },
      }),
    },
  });
}
