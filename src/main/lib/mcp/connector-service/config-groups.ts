import type { McpConfigGroups, ShownConfigEntry } from '#shared/mcp/config-groups.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { toShownConfig } from './shown-config.ts';

const groups: Readonly<Record<string, keyof McpConfigGroups>> = {
  custom: 'custom',
  market: 'market',
  enterprise: 'enterprise',
  plugin: 'plugin',
};

/** Returns the configurations of all connectors without their secrets. */
export function getAllMcpConfig(records: readonly ConnectorRecord[]): McpConfigGroups {
  const result: McpConfigGroups = {
    custom: {},
    market: {},
    enterprise: {},
    builtin: {},
    plugin: {},
  };
  for (const record of records) {
    const group = (Object.hasOwn(groups, record.source) && groups[record.source]) || 'builtin';
    result[group][record.name] = toEntry(record);
  }
  return result;
}

function toEntry({ config, enabled }: ConnectorRecord): ShownConfigEntry {
  const { _source, _installSource, _marketId, _builtinId, _displayName, _iconUrl } = config;
  return {
    ...toShownConfig(config),
    enabled,
    _source,
    _installSource,
    _marketId,
    _builtinId,
    _displayName,
    _iconUrl,
  };
}
