import { isRecord } from '#shared/json.ts';
import type {
  EnterpriseCategory,
  EnterpriseContentType,
  EnterpriseMarket,
  EnterpriseMarketItem,
  EnterpriseMarketPage,
  PluginContents,
} from '#shared/skills/enterprise-market.ts';

/** What the organisation's service answers when it lists a market. */
export interface MarketListPayload {
  collections: Record<string, unknown>[];
  page?: Record<string, unknown>;
}

/** Where an item's package can be downloaded now. */
export interface DownloadInfo {
  downloadUrl: string;
  fileHash?: string;
  fileSize?: number;
  version?: string;
}

const typeNames: Readonly<Record<EnterpriseContentType, readonly string[]>> = {
  skills: ['skills', 'skill'],
  plugins: ['plugins', 'plugin', 'expert_kit'],
  connectors: ['connectors', 'connector'],
};

/** The name under which the service knows a content type. */
export const apiTypeNames = {
  skills: 'skill',
  plugins: 'plugin',
  connectors: 'connector',
} as const satisfies Record<EnterpriseContentType, string>;

/** Returns the markets of a payload that hold the content type. */
export function normalizeMarkets(
  collections: unknown,
  contentType: EnterpriseContentType,
): EnterpriseMarket[] {
  if (!Array.isArray(collections)) return [];
  return collections.flatMap((collection) => normalizeMarket(collection, contentType) ?? []);
}

export function normalizeMarket(
  collection: unknown,
  contentType: EnterpriseContentType,
): EnterpriseMarket | null {
  if (!isRecord(collection) || !fits(collection.type, contentType)) return null;
  const id = readId(collection.collection_id);
  const name = readText(collection.collection_name);
  if (!id || !name) return null;
  const items = Array.isArray(collection.items) ? collection.items : [];
  return {
    id,
    slug: name,
    name,
    ...withoutEmpty({
      nameEn: readText(collection.collection_name_en),
      description: readText(collection.description),
      descriptionEn: readText(collection.description_en),
    }),
    contentType,
    items: items.flatMap((item) => normalizeItem(item, id) ?? []),
  };
}

export function normalizeItem(item: unknown, collectionId: string): EnterpriseMarketItem | null {
  if (!isRecord(item)) return null;
  const id = readId(item.item_id) ?? readId(item.id);
  if (!id) return null;
  const name = readText(item.name) ?? id;
  return {
    id,
    name,
    displayName: readText(item.display_name) ?? name,
    description: readText(item.description) ?? '',
    version: readText(item.version) ?? '',
    collectionId,
    source: 'enterprise',
    ...withoutEmpty({
      displayNameEn: readText(item.display_name_en),
      descriptionEn: readText(item.description_en),
      iconUrl: readText(item.icon_url),
      categoryId: readId(item.category_id),
      contains: readContents(item.contains),
      downloadUrl: readText(item.download_url),
      fileHash: readText(item.file_hash),
      fileSize: readSize(item.file_size),
    }),
  };
}

export function normalizePage(page: unknown): EnterpriseMarketPage | undefined {
  if (!isRecord(page)) return undefined;
  const read = (value: unknown, fallback: number): number => readSize(value) ?? fallback;
  return {
    currentPage: read(page.current_page, 1),
    pageSize: read(page.page_size, 0),
    totalSize: read(page.total_size, 0),
    lastPage: read(page.last_page, 1),
  };
}

export function normalizeCategory(
  category: unknown,
  contentType: EnterpriseContentType,
): EnterpriseCategory | null {
  if (!isRecord(category) || !fits(category.type, contentType)) return null;
  const id = readId(category.category_id);
  if (!id) return null;
  const nameEn = readText(category.name_en);
  const { sort_order: sortOrder } = category;
  return {
    id,
    name: readText(category.name) ?? id,
    ...(nameEn && { nameEn }),
    ...(typeof sortOrder === 'number' && { sortOrder }),
  };
}

/** Returns the download fields of a record, or undefined if it has no address. */
export function readDownloadInfo(record: unknown): DownloadInfo | undefined {
  if (!isRecord(record)) return undefined;
  const downloadUrl = readText(record.download_url);
  if (!downloadUrl) return undefined;
  const fields = { fileHash: readText(record.file_hash), fileSize: readSize(record.file_size) };
  return { downloadUrl, ...withoutEmpty(fields) };
}

export function readText(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() !== '' ? value.trim() : undefined;
}

/** Ids are texts or whole numbers. */
export function readId(value: unknown): string | undefined {
  return Number.isSafeInteger(value) ? String(value) : readText(value);
}

export function readSize(value: unknown): number | undefined {
  return typeof value === 'number' && value >= 0 ? value : undefined;
}

/** Leaves out the fields that are undefined. */
export function withoutEmpty<Fields extends object>(fields: Fields): Partial<Fields> {
  return Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== undefined),
  ) as Partial<Fields>;
}

function readContents(value: unknown): PluginContents | undefined {
  if (!isRecord(value)) return undefined;
  const { skill, command, connector } = value;
  return withoutEmpty({
    skill: readSize(skill),
    command: readSize(command),
    connector: readSize(connector),
  });
}

/** A record without a type belongs to the list that was asked for. */
function fits(type: unknown, contentType: EnterpriseContentType): boolean {
  return type === undefined || typeNames[contentType].some((name) => name === type);
}
