import { isDeepStrictEqual } from 'node:util';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { hasTransport, type StoredServerConfig } from '#shared/mcp/server-config.ts';
import {
  configBuckets,
  type CustomMcpConfig,
  rebaseSharedCustomConfig,
  type ServerConfigs,
} from './config-merge.ts';
import { bindMcpConfigOperation, type McpConfigOperation } from './config-operation.ts';
import type { ConnectorDocument } from './connector-document.ts';
import { ConnectorError } from './connector-error.ts';
import type { IdentityConnectorConfigStore } from './connector-store.ts';
import { createConnectorRecord } from './custom-config.ts';

type Group = (typeof configBuckets)[number] | 'builtin';

/** An identity's connectors in the shape of the two `mcp.json` files. */
export interface McpConfigProjections {
  custom: CustomMcpConfig & { mcpServers: ServerConfigs };
  builtin: ServerConfigs;
}

/** Remembers for whom each custom projection was read and what it held, so that only its edits are written. */
const reads = new WeakMap<object, { operation: McpConfigOperation; base: CustomMcpConfig }>();

/** Returns the stored connectors of the running operation's identity. The custom projection can be edited. */
export function readIdentityMcpConfig<Kind extends keyof McpConfigProjections>(
  store: IdentityConnectorConfigStore,
  kind: Kind,
): McpConfigProjections[Kind] {
  const operation = bindMcpConfigOperation(store);
  const projections = projectConnectors(operation.snapshot().connectors);
  reads.set(projections.custom, { operation, base: structuredClone(projections.custom) });
  return projections[kind];
}

/** Returns a projection for connecting and for status. It includes runtime connectors and both buckets. */
export function readIdentityMcpConfigForUse<Kind extends keyof McpConfigProjections>(
  store: Pick<IdentityConnectorConfigStore, 'catalog'>,
  kind: Kind,
  catalog?: ConnectorDocument,
): McpConfigProjections[Kind] {
  const scope = requireChatIdentityScope();
  const { identityKey, connectors } = catalog ?? store.catalog(scope);
  if (identityKey !== scope.identityKey) {
    throw new ConnectorError('IDENTITY_CONNECTOR_OWNER_MISMATCH');
  }
  const projections = projectConnectors(connectors);
  projections.custom.cliConnectors ??= {};
  return projections[kind];
}

/** Applies the edits since `edited` was read, as one mutation. A document that was not read replaces all. */
export function writeIdentityMcpConfig(
  store: IdentityConnectorConfigStore,
  edited: CustomMcpConfig,
  assertCurrent: () => void,
): void {
  const read = reads.get(edited);
  const operation = read?.operation ?? bindMcpConfigOperation(store);
  const wanted = withEnabledFlags(edited);
  operation.mutateSync((document) => {
    const current = projectConnectors(document.connectors).custom;
    const merged = rebaseSharedCustomConfig(read?.base ?? current, wanted, current);
    document.connectors = applyServers(document.connectors, merged);
    assertCurrent();
  });
  reads.set(edited, { operation, base: wanted });
}

export function projectConnectors(records: readonly ConnectorRecord[]): McpConfigProjections {
  const project = (group: Group): ServerConfigs =>
    Object.fromEntries(
      records
        .filter((record) => groupOf(record) === group)
        .map(({ name, config, enabled }) => [name, structuredClone({ ...config, enabled })]),
    );
  const cliConnectors = project('cliConnectors');
  const hasCliConnectors = Object.keys(cliConnectors).length > 0;
  return {
    custom: { mcpServers: project('mcpServers'), ...(hasCliConnectors && { cliConnectors }) },
    builtin: project('builtin'),
  };
}

export function groupOf({ source, configBucket }: ConnectorRecord): Group {
  return source === 'builtin_connector' ? 'builtin' : (configBucket ?? 'mcpServers');
}

/** Returns a copy in which every entry states `enabled`, as projected entries do, so that they compare equal. */
function withEnabledFlags(config: CustomMcpConfig): CustomMcpConfig {
  const copy = structuredClone(config);
  for (const bucket of configBuckets) {
    for (const server of Object.values(copy[bucket] ?? {})) server.enabled ??= true;
  }
  return copy;
}

function applyServers(records: ConnectorRecord[], servers: CustomMcpConfig): ConnectorRecord[] {
  const entries = new Map(
    configBuckets.flatMap((bucket) =>
      Object.entries(servers[bucket] ?? {}).map(
        ([name, config]) => [name, { bucket, config }] as const,
      ),
    ),
  );
  const kept = records.flatMap((record) => {
    if (groupOf(record) === 'builtin') return [record];
    const entry = entries.get(record.name);
    entries.delete(record.name);
    return entry ? [applyEntry(record, entry)] : [];
  });
  const added = Array.from(entries, ([name, entry]) =>
    applyEntry(createConnectorRecord(name, entry.config), entry),
  );
  return [...kept, ...added];
}

function applyEntry(
  { configBucket: _configBucket, claimState, ...record }: ConnectorRecord,
  { bucket, config }: { bucket: Group; config: StoredServerConfig },
): ConnectorRecord {
  const enabled = config.enabled !== false;
  const isSame = isDeepStrictEqual({ ...record.config, enabled }, config);
  // Installing the connector again has completed it.
  const isCompleted = !hasTransport(record.config) && hasTransport(config);
  return {
    ...record,
    ...(claimState && !isCompleted && { claimState }),
    enabled,
    config: isSame ? record.config : config,
    ...(bucket === 'cliConnectors' && { configBucket: bucket }),
  };
}
