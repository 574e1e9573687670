import type { MarketServer } from '#shared/mcp/market.ts';

/** How the application presents connectors whose market says little about them. */
export interface PresentationDictionary {
  /** By display id. */
  connectors: Readonly<
    Record<string, { category?: string; platformGroup?: string; hiddenInLangs?: readonly string[] }>
  >;
  categories: readonly { id: string; label: string }[];
  /** Display ids in their order, by the interface language. */
  sortOrders: Readonly<Record<string, readonly string[]>>;
}

export type ConnectorMarketItem = Pick<
  MarketServer,
  'id' | 'name' | 'description' | 'category' | 'categoryLabel' | 'hiddenInLangs' | 'iconUrl'
> & {
  marketDataSource?: 'composio' | 'api';
  platformGroup?: string;
  visible?: boolean;
};

export type EnrichedMarketItem<Item extends ConnectorMarketItem> = Item & {
  displayId: string;
  category: string;
  hiddenInLangs: string[];
};

/** Says whether what the market itself sends comes before the packaged dictionary. */
export interface MarketDataStrategy {
  prefersApi: boolean;
}

const defaultCategory = 'tools';

/** The connectors that most people look for come first, those of the user's region before the others. */
export const presentationDictionary: PresentationDictionary = {
  connectors: {
    amap: { category: 'travel' },
    atlassian: { category: 'projects' },
    'baidu-map': { category: 'travel' },
    'brave-search': { category: 'search' },
    canva: { category: 'design' },
    context7: { category: 'search' },
    deepwiki: { category: 'search' },
    excel: { category: 'documents' },
    feishu: { category: 'communication' },
    filesystem: { category: 'documents' },
    firecrawl: { category: 'search' },
    github: { category: 'projects' },
    google: { category: 'documents' },
    intercom: { category: 'communication' },
    linear: { category: 'projects' },
    markitdown: { category: 'documents' },
    'microsoft-learn': { category: 'search' },
    monday: { category: 'projects' },
    ms365: { category: 'documents' },
    notion: { category: 'documents' },
    paypal: { category: 'finance' },
    stripe: { category: 'finance' },
    todoist: { category: 'projects' },
  },
  categories: [
    { id: 'documents', label: 'Documents and files' },
    { id: 'projects', label: 'Projects and tasks' },
    { id: 'communication', label: 'Communication' },
    { id: 'design', label: 'Design' },
    { id: 'finance', label: 'Payments and finance' },
    { id: 'search', label: 'Search and research' },
    { id: 'travel', label: 'Maps and travel' },
    { id: defaultCategory, label: 'Everyday tools' },
  ],
  sortOrders: {
    en: ['notion', 'github', 'atlassian', 'linear', 'canva', 'todoist', 'filesystem', 'excel'],
    zh: ['feishu', 'amap', 'baidu-map', 'notion', 'github', 'filesystem', 'excel', 'canva'],
  },
};

/** Completes an item with the category and the languages for which it is hidden. */
export function enrichConnectorMarketItem<Item extends ConnectorMarketItem>(
  item: Item,
  dictionary: PresentationDictionary,
  { prefersApi }: MarketDataStrategy,
): EnrichedMarketItem<Item> {
  const displayId = displayIdOf(item);
  const own = {
    ...item,
    displayId,
    category: item.category || defaultCategory,
    hiddenInLangs: [...new Set(item.hiddenInLangs)],
  };
  if (item.marketDataSource === 'composio') return own;
  const labelOf = (category: string): string | undefined =>
    dictionary.categories.find(({ id }) => id === category)?.label;
  if (prefersApi && item.marketDataSource === 'api') {
    return { ...own, categoryLabel: item.categoryLabel ?? labelOf(own.category) };
  }
  const entry = findPresentation(displayId, dictionary);
  const category = entry?.category || own.category;
  return {
    ...own,
    category,
    categoryLabel: labelOf(category),
    platformGroup: entry?.platformGroup ?? item.platformGroup,
    hiddenInLangs: [...new Set([...own.hiddenInLangs, ...(entry?.hiddenInLangs ?? [])])],
  };
}

/** Returns the items in the order for a language. Those without a place of their own keep the market's order. */
export function sortConnectorMarketItems<Item extends ConnectorMarketItem>(
  items: readonly Item[],
  dictionary: PresentationDictionary,
  { language }: { language: string },
  { prefersApi }: MarketDataStrategy,
): Item[] {
  const order = dictionary.sortOrders[language] ?? [];
  const rankOf = (item: Item): number => {
    if (prefersApi && item.marketDataSource === 'api') return -1;
    const place = order.indexOf(displayIdOf(item));
    return place === -1 ? order.length : place;
  };
  return items.toSorted((a, b) => rankOf(a) - rankOf(b));
}

export function findPresentation(
  id: string,
  { connectors }: PresentationDictionary = presentationDictionary,
): PresentationDictionary['connectors'][string] | undefined {
  const displayId = displayIdOf({ id });
  return Object.hasOwn(connectors, displayId) ? connectors[displayId] : undefined;
}

/** The key under which the dictionary lists a connector. */
function displayIdOf({ id }: Pick<ConnectorMarketItem, 'id'>): string {
  return id.trim().toLowerCase();
}
