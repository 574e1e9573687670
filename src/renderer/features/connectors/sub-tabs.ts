import { t } from '#renderer/platform/locale/t.ts';

export type ConnectorSubTab = 'enterprise' | 'market' | 'installed';

interface SubTabOptions {
  showEnterprise: boolean;
  showMarket: boolean;
  enterpriseFirst: boolean;
  /** The organisation's own name for its market. */
  enterpriseLabel?: string;
  installedCount: number;
}

/** Returns the tabs in their order. "Installed" is always there and comes last. */
export function buildConnectorSubTabs(options: SubTabOptions) {
  const { showEnterprise, showMarket, enterpriseFirst, enterpriseLabel, installedCount } = options;
  const enterprise = {
    id: 'enterprise' as const,
    label: enterpriseLabel ?? t('connector.subTabs.enterprise'),
  };
  return [
    ...(showEnterprise && enterpriseFirst ? [enterprise] : []),
    ...(showMarket ? [{ id: 'market' as const, label: t('connector.subTabs.market') }] : []),
    ...(showEnterprise && !enterpriseFirst ? [enterprise] : []),
    {
      id: 'installed' as const,
      label: t('connector.subTabs.installed'),
      ...(installedCount > 0 && {
        badge: {
          count: installedCount,
          label: t('connector.installedCountAria', { count: installedCount }),
        },
      }),
    },
  ] satisfies { id: ConnectorSubTab; label: string; badge?: { count: number; label: string } }[];
}

interface InstalledConnectors {
  /** The number without a search. */
  installedCount: number;
  hasSearch: boolean;
  connectorItems: readonly { visible: boolean; installed: boolean }[];
  marketServers: readonly unknown[];
  userServers: readonly unknown[];
  /** Whether the workspace command-line tool is installed and matches the search. */
  isKpwMatch?: boolean;
  isLarkMatch?: boolean;
}

/** Returns the number on the tab "Installed". A search counts only what it finds. */
export function countInstalledConnectors(found: InstalledConnectors): number {
  if (!found.hasSearch) return found.installedCount;
  return (
    found.connectorItems.filter(({ visible, installed }) => visible && installed).length +
    found.marketServers.length +
    found.userServers.length +
    (found.isKpwMatch ? 1 : 0) +
    (found.isLarkMatch ? 1 : 0)
  );
}
