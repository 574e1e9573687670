import type {
  FeaturedMarketIds,
  MarketPluginCard,
} from '#shared/extension-market/plugin-records.ts';

type MarketItem = Omit<MarketPluginCard, 'source'> & {
  source: string;
  /** The ids under which featured lists know the plugin. */
  featuredMarketRequest?: { featuredMarketIds: FeaturedMarketIds };
};

interface InstalledPluginVersion {
  marketPluginId: string;
  folderName: string;
  installedVersion?: string;
}

/** Returns an item of a market's list as it is after a plugin was installed. */
export function applyPluginInstallToMarketItem<Item extends MarketItem>(
  item: Item,
  plugin: InstalledPluginVersion,
): Item {
  if (item.source !== 'market' || item.marketSource === 'local') return item;
  const { marketPluginId, folderName, installedVersion } = plugin;
  const featuredIds = Object.values(item.featuredMarketRequest?.featuredMarketIds ?? {});
  if (item.marketPluginId === marketPluginId || featuredIds.includes(marketPluginId)) {
    return {
      ...item,
      folderName,
      installed: true,
      disabled: false,
      installedVersion,
      hasUpdate: false,
    };
  }
  // A folder holds one plugin, so the new one has replaced the other.
  return item.installed && item.folderName === folderName
    ? { ...item, installed: false, installedVersion: undefined, hasUpdate: false }
    : item;
}
