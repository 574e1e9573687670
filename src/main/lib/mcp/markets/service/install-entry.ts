import { isRecord } from '#shared/json.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import {
  hasTransport,
  type StoredServerConfig,
  storedServerConfigSchema,
} from '#shared/mcp/server-config.ts';
import { isLocalTool } from '../../connector-service/cli/execution-mode.ts';
import { controlCharacter } from '../definitions/api-key.ts';
import { getMarketServerParameters } from '../definitions/installed-parameters.ts';
import { MarketError } from '../definitions/market-error.ts';

/** Returns the configuration under which a market's connector is stored. */
export function createInstalledEntry(
  definition: MarketServer,
  {
    parameters: values = {},
    organizationId,
  }: { parameters?: Readonly<Record<string, string>>; organizationId?: string } = {},
): StoredServerConfig {
  const { defaultConfig, parameters, marketResourceId, marketDataSource } = definition;
  // The market describes the connector; only the host says where it came from.
  const template = Object.fromEntries(
    Object.entries(defaultConfig).filter(
      ([name]) => !name.startsWith('_') || contentFields.has(name),
    ),
  );
  const hasSteps = isRecord(template._setup) && !template.url && !template.command;
  const entry = storedServerConfigSchema.safeParse({
    ...template,
    ...(hasSteps && { type: 'guided-setup' }),
    enabled: true,
    _builtinId: definition.id,
    _source: definition.marketSource ?? 'market',
    ...(definition.marketSource === 'enterprise' && {
      _enterpriseSource: 'market',
      _enterpriseOrganizationId: organizationId,
    }),
    _installSource: 'connector-market',
    _marketId: definition.marketId,
    _marketItemId: definition.marketItemId,
    ...(marketResourceId && { _marketResourceId: marketResourceId }),
    ...(marketDataSource && { _marketDefinitionSource: marketDataSource }),
    ...(parameters?.length && { _marketParameterDefinitions: parameters }),
    _displayName: definition.name,
    ...(definition.name_zh && { _displayName_zh: definition.name_zh }),
    ...(definition.description && { _displayDescription: definition.description }),
    ...(definition.description_zh && { _displayDescription_zh: definition.description_zh }),
    ...(definition.iconUrl && { _iconUrl: definition.iconUrl }),
  });
  // A summary says nothing about the server, and would become a connector that never works.
  if (!entry.success || !isDefined(entry.data)) {
    throw new MarketError('MCP_MARKET_RESOURCE_CONFLICT', { cause: entry.error });
  }
  return withParameters(entry.data, values);
}

/** Returns whether the entry says what the connector is. One from an earlier version may name only its market. */
export function isDefined(entry: StoredServerConfig): boolean {
  return hasTransport(entry) || entry.type === 'guided-setup' || isLocalTool(entry);
}

/** Returns the entry with the user's values. Unknown ones are dropped, unusable ones are refused. */
export function withParameters(
  entry: StoredServerConfig,
  values: Readonly<Record<string, string>>,
): StoredServerConfig {
  const known = getMarketServerParameters(entry).flatMap(({ key }) =>
    Object.hasOwn(values, key) && values[key]!.trim() ? [[key, values[key]!] as const] : [],
  );
  if (known.some(([, value]) => controlCharacter.test(value))) {
    throw new MarketError('MCP_MARKET_KEY_INVALID_VALUE');
  }
  const { _parameters: _previous, ...rest } = entry;
  return known.length > 0 ? { ...rest, _parameters: Object.fromEntries(known) } : rest;
}

const contentFields = new Set(['_setup', '_marketCredentialSchema', '_marketCredentialMapping']);
