import type { MarketServer } from '../market.ts';
import { type LocalizedText, localizedTextFromLegacyFields } from './localized-text.ts';

type MarketSource = 'enterprise' | 'market';

/** A connector of a market as embedded pages get it. */
export interface MarketBridgeItem {
  serverId: string;
  marketSource: MarketSource;
  displayName: string;
  installed: boolean;
  displayNameZh?: string;
  description?: string;
  displayNameI18n?: LocalizedText;
  descriptionI18n?: LocalizedText;
  iconUrl?: string;
  category?: string;
  transport?: string;
}

type CatalogItem = Partial<
  Pick<
    MarketServer,
    | 'id'
    | 'name'
    | 'name_zh'
    | 'description'
    | 'description_zh'
    | 'installed'
    | 'iconUrl'
    | 'category'
  >
> & { marketSource?: string; defaultConfig?: Readonly<Record<string, unknown>> };

/** Converts a market's connectors, limited to one source if it is given. */
export function mapMarketCatalogToBridgeItems(
  items: readonly CatalogItem[],
  marketSource?: MarketSource,
): MarketBridgeItem[] {
  return items.flatMap((item) => {
    const source = item.marketSource === 'enterprise' ? 'enterprise' : 'market';
    if (!item.id || (marketSource && source !== marketSource)) return [];
    const displayName = item.name?.trim() || item.id;
    const chineseName = item.name_zh?.trim();
    const description = item.description?.trim() || item.description_zh?.trim();
    const displayNameI18n = localizedTextFromLegacyFields(displayName, chineseName);
    const descriptionI18n = localizedTextFromLegacyFields(item.description, item.description_zh);
    return [
      {
        serverId: item.id,
        marketSource: source,
        displayName,
        installed: item.installed === true,
        ...(chineseName && chineseName !== displayName && { displayNameZh: chineseName }),
        ...(description && { description }),
        ...(displayNameI18n && { displayNameI18n }),
        ...(descriptionI18n && { descriptionI18n }),
        ...(item.iconUrl && { iconUrl: item.iconUrl }),
        ...(item.category && { category: item.category }),
        ...(item.defaultConfig && { transport: inferTransport(item.defaultConfig) }),
      },
    ];
  });
}

/** Returns how the application talks to a server with this configuration. */
export function inferTransport({ type, url }: Readonly<Record<string, unknown>>): string {
  if (type === 'stdio' || type === 'http' || type === 'sse') return type;
  return typeof url === 'string' ? 'http' : 'stdio';
}
