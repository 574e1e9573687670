import type { JsonValue } from '#shared/json.ts';
import { type MarketParameter, marketParameterSchema } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { renderMcpConfig } from '../../connectors/config-template.ts';
import { apiKeyParameters, buildMarketApiKeyHeaders, isMarketApiKeyEntry } from './api-key.ts';

const templateFields = ['command', 'args', 'env', 'url', 'headers'] as const;

/** Returns the values that an installed connector asks its user for. */
export function getMarketServerParameters(config: StoredServerConfig): MarketParameter[] {
  if (isMarketApiKeyEntry(config)) {
    return apiKeyParameters({
      credential_schema: config._marketCredentialSchema,
      credential_mapping: config._marketCredentialMapping,
    });
  }
  return (config._marketParameterDefinitions ?? []).flatMap(
    (definition) => marketParameterSchema.safeParse(definition).data ?? [],
  );
}

/** Returns whether the connector still lacks a value that it cannot work without, or has one that cannot be sent. */
export function lacksMarketParameters(config: StoredServerConfig): boolean {
  if (isMarketApiKeyEntry(config)) return !hasUsableApiKeys(config);
  const { _parameters: values = {} } = config;
  return getMarketServerParameters(config).some(
    ({ key, required }) => required && !(Object.hasOwn(values, key) && values[key]!.trim()),
  );
}

function hasUsableApiKeys(config: StoredServerConfig): boolean {
  try {
    buildMarketApiKeyHeaders(config);
    return true;
  } catch {
    return false;
  }
}

/**
 * Returns the configuration to connect with: the stored template with the user's values filled in. Other
 * configurations are returned unchanged.
 */
export function renderMarketServerConfig(stored: StoredServerConfig): StoredServerConfig {
  if (isMarketApiKeyEntry(stored)) {
    return { ...stored, headers: { ...stored.headers, ...buildMarketApiKeyHeaders(stored) } };
  }
  if (!stored._marketParameterDefinitions) return stored;
  const template: { [name: string]: JsonValue } = {};
  for (const field of templateFields) {
    const value = stored[field];
    if (value !== undefined) template[field] = value;
  }
  const parameters = getMarketServerParameters(stored);
  const rendered = renderMcpConfig(template, stored._parameters ?? {}, parameters);
  const rest = Object.fromEntries(
    Object.entries(stored).filter(
      ([name]) => !(templateFields as readonly string[]).includes(name),
    ),
  );
  return { ...rest, ...rendered };
}
