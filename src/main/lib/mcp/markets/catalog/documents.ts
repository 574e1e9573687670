import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import { type MarketCatalog, marketCatalogSchema } from '#shared/skill-hub/static-catalog.ts';

export const MCP_TOOL_DESCRIPTION_MIN_CHARS = 100;
export const MCP_TOOL_DESCRIPTION_MAX_CHARS = 10_000;

export interface McpLazyLoadMetadata {
  /** The number of characters of a tool's description to show, by server. */
  toolDescriptionMaxCharsByServer: Record<string, number>;
}

/** Returns undefined if the value is not a catalogue. */
export function normalizeCatalog(value: unknown): MarketCatalog | undefined {
  return marketCatalogSchema.safeParse(value).data;
}

export function parseCatalog(text: string): MarketCatalog | undefined {
  return normalizeCatalog(parseJson(text));
}

export function parseMetadata(text: string): McpLazyLoadMetadata | undefined {
  return normalizeMcpLazyLoadMetadata(parseJson(text));
}

export function normalizeMcpLazyLoadMetadata(value: unknown): McpLazyLoadMetadata | undefined {
  const limits = isRecord(value) ? value.toolDescriptionMaxCharsByServer : undefined;
  if (!isRecord(limits)) return undefined;
  const isLimit = (limit: unknown): limit is number =>
    Number.isInteger(limit) &&
    Number(limit) >= MCP_TOOL_DESCRIPTION_MIN_CHARS &&
    Number(limit) <= MCP_TOOL_DESCRIPTION_MAX_CHARS;
  const entries = Object.entries(limits).flatMap(([name, limit]) =>
    name !== '' && name === name.trim() && isLimit(limit) ? [[name, limit] as const] : [],
  );
  return { toolDescriptionMaxCharsByServer: Object.fromEntries(entries) };
}

/** Returns one definition for each MCP server of the catalogue, in its order. */
export function catalogToServers(
  catalog: MarketCatalog,
  log: Pick<CategoryLogger, 'warn'>,
): MarketServer[] {
  return catalog.connectors.flatMap((connector) =>
    connector.items.flatMap((item): MarketServer[] => {
      if (item.type !== 'mcp') return [];
      const { serverName, config, parameters, setup } = item.mcpConfig ?? {};
      if (!serverName || !(config?.url || config?.command)) {
        const fields = { connectorId: connector.id, itemId: item.id };
        log.warn('Skip invalid market MCP item', fields);
        return [];
      }
      return [
        {
          id: serverName,
          name: connector.name,
          name_zh: connector.nameZh,
          description: connector.description,
          description_zh: connector.descriptionZh,
          defaultConfig: structuredClone(setup ? { ...config, _setup: setup } : config),
          defaultEnabled: false,
          parameters,
          marketId: connector.id,
          marketItemId: item.id,
          iconUrl: connector.iconUrl,
          fallbackIcon: connector.fallbackIcon,
          category: connector.category,
          tags: connector.tags,
          hiddenInLangs: connector.hiddenInLangs,
        },
      ];
    }),
  );
}
