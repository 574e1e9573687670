import { isRecord } from '#shared/json.ts';
import type { MarketCategory } from '#shared/mcp/market.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import {
  hubCategoriesPath,
  hubDetailPath,
  hubListPath,
  type HubResourceType,
  marketConfigPath,
} from '#shared/skill-hub/paths.ts';

type Query = ApiRequest['query'];

export type MarketRequest =
  | { kind: 'config' }
  | { kind: 'categories'; extensionType: HubResourceType }
  | { kind: 'list'; resourceType: HubResourceType; legacyQuery?: Query }
  | { kind: 'detail'; resourceType: HubResourceType; resourceId: string; legacyQuery?: Query };

export function buildMarketPath(request: MarketRequest): { path: string; query?: Query } {
  switch (request.kind) {
    case 'config':
      return { path: marketConfigPath };
    case 'categories':
      return { path: hubCategoriesPath, query: { extension_type: request.extensionType } };
    case 'list':
      return { path: hubListPath(request.resourceType), query: request.legacyQuery };
    case 'detail':
      return {
        path: hubDetailPath(request.resourceType, request.resourceId),
        query: request.legacyQuery,
      };
  }
}

/** Returns a category, which the hub sends as a record or as its code alone. */
export function resolveMarketCategoryWire(value: unknown): MarketCategory | null {
  if (typeof value === 'string') {
    return value.trim() ? { code: value.trim(), displayNameI18n: {} } : null;
  }
  if (!isRecord(value)) return null;
  const code = typeof value.code === 'string' ? value.code.trim() : '';
  const names = isRecord(value.display_name_i18n) ? Object.entries(value.display_name_i18n) : [];
  const displayNameI18n = Object.fromEntries(
    names.flatMap(([key, name]) =>
      typeof name === 'string' && name.trim() ? [[key, name.trim()]] : [],
    ),
  );
  if (!code && Object.keys(displayNameI18n).length === 0) return null;
  const { item_count: itemCount } = value;
  return { code, displayNameI18n, ...(typeof itemCount === 'number' && { itemCount }) };
}
