import { isDeepStrictEqual } from 'node:util';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { ConnectorError } from './connector-error.ts';
import type { ConnectorDocument } from './connector-repository.ts';
import type { IdentityConnectorConfigStore } from './connector-store.ts';
import { toCustomRecord } from './custom-config.ts';

type Servers = Record<string, StoredServerConfig>;
type Bucket = 'mcpServers' | 'cliConnectors';

/** An identity's connectors as they would stand in an `mcp.json`, for code that edits such a file. */
export type CustomMcpConfig = Record<Bucket, Servers>;

/** What each document was when it was read, so that only its edits are written. */
const bases = new WeakMap<CustomMcpConfig, CustomMcpConfig>();

export function readCustomMcpConfig(
  store: Pick<IdentityConnectorConfigStore, 'snapshot'>,
  scope: LocalIdentityScope,
): CustomMcpConfig {
  const config = project(store.snapshot(scope));
  bases.set(config, structuredClone(config));
  return config;
}

/**
 * Stores what was edited since the document was read. Fails, and stores nothing, when somebody else has
 * changed the same connector meanwhile.
 */
export function writeCustomMcpConfig(
  store: Pick<IdentityConnectorConfigStore, 'mutateSync'>,
  scope: LocalIdentityScope,
  edited: CustomMcpConfig,
): void {
  store.mutateSync(scope, (document) => {
    const current = project(document);
    const base = bases.get(edited) ?? current;
    const merged = {
      mcpServers: mergeConfigChanges(base.mcpServers, edited.mcpServers, current.mcpServers),
      cliConnectors: mergeConfigChanges(
        base.cliConnectors,
        edited.cliConnectors,
        current.cliConnectors,
      ),
    };
    const names = Object.keys(merged.mcpServers);
    if (names.some((name) => Object.hasOwn(merged.cliConnectors, name))) {
      throw new ConnectorError('MCP_CONFIG_REVISION_STALE');
    }
    document.connectors = applyServers(document.connectors, merged);
  });
  bases.set(edited, structuredClone(edited));
}

/** The current values with the edits in them. Two different edits of one value are a conflict. */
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

function project({ connectors }: Pick<ConnectorDocument, 'connectors'>): CustomMcpConfig {
  const servers = (bucket: Bucket): Servers =>
    Object.fromEntries(
      connectors
        .filter((record) => bucketOf(record) === bucket)
        .map(({ name, config, enabled }) => [name, structuredClone({ ...config, enabled })]),
    );
  return { mcpServers: servers('mcpServers'), cliConnectors: servers('cliConnectors') };
}

/** Connectors of our own are in neither: they are no entries of the user. */
function bucketOf({ source, configBucket }: ConnectorRecord): Bucket | undefined {
  return source === 'builtin_connector' ? undefined : (configBucket ?? 'mcpServers');
}

function applyServers(records: ConnectorRecord[], servers: CustomMcpConfig): ConnectorRecord[] {
  const kept = records.filter((record) => {
    const bucket = bucketOf(record);
    return bucket === undefined || Object.hasOwn(servers[bucket], record.name);
  });
  const changed = kept.map((record) => {
    const bucket = bucketOf(record);
    const config = bucket && servers[bucket][record.name];
    if (!config) return record;
    const enabled = config.enabled !== false;
    const isSame = isDeepStrictEqual({ ...record.config, enabled }, { ...config, enabled });
    return { ...record, enabled, config: isSame ? record.config : config };
  });
  const known = new Set(changed.map(({ name }) => name));
  const added = (['mcpServers', 'cliConnectors'] as const).flatMap((bucket) =>
    Object.entries(servers[bucket])
      .filter(([name]) => !known.has(name))
      .map(([name, config]): ConnectorRecord => ({
        ...toCustomRecord(name, config),
        ...(bucket === 'cliConnectors' && { configBucket: bucket }),
      })),
  );
  return [...changed, ...added];
}
