import { isDeepStrictEqual } from 'node:util';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { ConnectorError } from './connector-error.ts';

export type ServerConfigs = Record<string, StoredServerConfig>;

/** The content of a custom `mcp.json`. Other top-level keys are preserved through every edit. */
export interface CustomMcpConfig {
  mcpServers?: ServerConfigs;
  cliConnectors?: ServerConfigs;
  [other: string]: unknown;
}

export const configBuckets = ['mcpServers', 'cliConnectors'] as const;

/** Applies the edits since `base` to `current`. Throws if somebody else has changed the same key differently. */
export function mergeConfigChanges<Value>(
  base: Record<string, Value>,
  edited: Record<string, Value>,
  current: Record<string, Value>,
): Record<string, Value> {
  const merged = new Map(Object.entries(current));
  for (const key of new Set([...Object.keys(base), ...Object.keys(edited)])) {
    const [before, wanted, now] = [base, edited, current].map((values) =>
      Object.hasOwn(values, key) ? values[key] : undefined,
    );
    if (isDeepStrictEqual(before, wanted)) continue;
    if (!isDeepStrictEqual(now, before) && !isDeepStrictEqual(now, wanted)) {
      throw new ConnectorError('MCP_CONFIG_REVISION_STALE');
    }
    if (wanted === undefined) merged.delete(key);
    else merged.set(key, wanted);
  }
  return Object.fromEntries(merged);
}

/** Merges a whole document connector by connector. Throws if a name would newly stand in both buckets. */
export function rebaseSharedCustomConfig(
  base: CustomMcpConfig,
  edited: CustomMcpConfig,
  current: CustomMcpConfig,
): CustomMcpConfig {
  const merged: CustomMcpConfig = mergeConfigChanges(
    withoutBuckets(base),
    withoutBuckets(edited),
    withoutBuckets(current),
  );
  for (const bucket of configBuckets) {
    const servers = mergeConfigChanges(
      base[bucket] ?? {},
      edited[bucket] ?? {},
      current[bucket] ?? {},
    );
    if (edited[bucket] || Object.keys(servers).length > 0) merged[bucket] = servers;
  }
  const names = Object.keys(merged.mcpServers ?? {});
  if (names.some((name) => isInBothBuckets(merged, name) && !isInBothBuckets(base, name))) {
    throw new ConnectorError('MCP_CONFIG_REVISION_STALE');
  }
  return merged;
}

function withoutBuckets(config: CustomMcpConfig): Record<string, unknown> {
  const { mcpServers: _mcpServers, cliConnectors: _cliConnectors, ...rest } = config;
  return rest;
}

function isInBothBuckets(config: CustomMcpConfig, name: string): boolean {
  return configBuckets.every((bucket) => Object.hasOwn(config[bucket] ?? {}, name));
}
