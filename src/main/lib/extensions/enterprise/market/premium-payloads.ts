import { isRecord } from '#shared/json.ts';
import type { EnterpriseContentType, PluginContents } from '#shared/skills/enterprise-market.ts';
import { type MarketListPayload, readId } from './records.ts';

export const PREMIUM_ENTERPRISE_COLLECTION_ID = 'premium-enterprise-skills';
export const PREMIUM_ENTERPRISE_PLUGINS_COLLECTION_ID = 'premium-enterprise-plugins';
export const PREMIUM_ENTERPRISE_CONNECTORS_COLLECTION_ID = 'premium-enterprise-connectors';

type Entry = Record<string, unknown>;

// The premium edition lists plain resources. These functions give its answers the shape of the organisation's
// service, so that both are read alike.

export function buildEnterpriseSkillsPayload(response: unknown): MarketListPayload | null {
  return buildPayload(response, 'skills', PREMIUM_ENTERPRISE_COLLECTION_ID, (skill) =>
    toItem(skill, 'skill'),
  );
}

export function buildEnterprisePluginsPayload(response: unknown): MarketListPayload | null {
  return buildPayload(response, 'plugins', PREMIUM_ENTERPRISE_PLUGINS_COLLECTION_ID, (plugin) => {
    const item = toItem(plugin, 'plugin');
    const contains = buildPluginContains(plugin);
    return item && { ...item, ...(contains && { contains }) };
  });
}

export function buildEnterpriseConnectorsPayload(response: unknown): MarketListPayload | null {
  const id = PREMIUM_ENTERPRISE_CONNECTORS_COLLECTION_ID;
  return buildPayload(response, 'connectors', id, (connector) => toItem(connector, 'connector'));
}

/** Returns how much a plugin contains, or undefined if the market names nothing. */
export function buildPluginContains(plugin: Entry): PluginContents | undefined {
  const kinds = (['skill', 'command', 'connector'] as const).flatMap((kind) => {
    const count = plugin[`${kind}_count`];
    return typeof count === 'number' && count > 0 ? [[kind, count] as const] : [];
  });
  return kinds.length > 0 ? Object.fromEntries(kinds) : undefined;
}

function buildPayload(
  response: unknown,
  type: EnterpriseContentType,
  collectionId: string,
  toMarketItem: (entry: Entry) => Entry | undefined,
): MarketListPayload | null {
  if (!isRecord(response)) return null;
  const { [type]: entries, pages } = response;
  if (!Array.isArray(entries)) return null;
  const collection = {
    collection_id: collectionId,
    collection_name: '企业市场',
    collection_name_en: 'Enterprise Market',
    type,
    items: entries.filter(isRecord).flatMap((entry) => toMarketItem(entry) ?? []),
  };
  if (!isRecord(pages)) return { collections: [collection] };
  const { current_page, page_size, total_size, last_page } = pages;
  return {
    collections: [collection],
    page: { current_page, page_size, total_size, last_page },
  };
}

function toItem(entry: Entry, kind: 'skill' | 'plugin' | 'connector'): Entry | undefined {
  const id = readId(entry[`${kind}_id`]) ?? readId(entry.id);
  if (!id) return undefined;
  return {
    ...entry,
    item_id: id,
    name: entry[`${kind}_name`] ?? entry.name,
    display_name: entry[`${kind}_name_cn`] ?? entry.display_name,
    description: entry.description_cn ?? entry.description,
    description_en: entry.description_en ?? entry.description,
  };
}
