import {
  decideLegacyConnectorAccess,
  type LegacyAccessMode,
} from '#shared/mcp/connector-access.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { ConnectorAccessSource } from '#shared/profile/schema/connectors.ts';

type ServerAccessMode = 'allow_all' | 'rules' | 'deny_all';

export type ConnectorAction =
  | 'connect'
  | 'execute'
  | 'configure'
  | 'discover'
  | 'enable'
  | 'install'
  | 'retry'
  | 'authenticate'
  /** The cleanup actions are always allowed. */
  | 'disable'
  | 'disconnect'
  | 'remove';

/** The fields of a configuration that rules can match. */
interface ConnectorMatcher {
  /** The origin of a remote server's URL. */
  origin?: string;
  /** The command of a local server, exactly as configured. */
  command?: string;
}

export interface ConnectorAccessDescriptor extends ConnectorMatcher {
  source: ConnectorAccessSource;
  id?: string;
}

/** A rule matches a connector when every field that it sets is equal. */
export type ConnectorAccessRule = Readonly<ConnectorMatcher & { id?: string }>;

/** An immutable view of the policy. Every change creates a new snapshot. */
export interface ConnectorAccessPolicySnapshot {
  readonly mode: ServerAccessMode | LegacyAccessMode;
  readonly restricted: boolean;
  readonly rules: readonly ConnectorAccessRule[];
  readonly blockedSources: readonly string[];
  readonly blockedIds: readonly string[];
  /** Under a server mode, decides everything except running custom connectors. */
  readonly fallbackMode?: LegacyAccessMode;
}

interface SnapshotInput {
  mode: ConnectorAccessPolicySnapshot['mode'];
  rules?: readonly ConnectorAccessRule[];
  blockedSources?: readonly string[];
  blockedIds?: readonly string[];
  fallbackMode?: LegacyAccessMode;
}

const cleanupActions: ReadonlySet<ConnectorAction> = new Set(['disable', 'disconnect', 'remove']);

export function createConnectorAccessPolicySnapshot({
  mode,
  rules = [],
  blockedSources = [],
  blockedIds = [],
  fallbackMode,
}: SnapshotInput): ConnectorAccessPolicySnapshot {
  return Object.freeze({
    mode,
    restricted: mode !== 'allow_all' && mode !== 'unrestricted',
    rules: Object.freeze(mode === 'rules' ? rules.map((rule) => Object.freeze({ ...rule })) : []),
    blockedSources: Object.freeze([...new Set(blockedSources)]),
    blockedIds: Object.freeze([...new Set(blockedIds)]),
    ...(fallbackMode && { fallbackMode }),
  });
}

export function isServerAccessMode(mode: string): mode is ServerAccessMode {
  return mode === 'allow_all' || mode === 'rules' || mode === 'deny_all';
}

/** Returns whether the policy allows both connecting to the connector and calling it. */
export function canUseConnector(
  policy: ConnectorAccessPolicySnapshot,
  { source, name, config }: { source: string; name: string; config?: StoredServerConfig },
): boolean {
  const connector = getPooledSourceAccessDescriptor(source, false, name, config);
  return (['connect', 'execute'] as const).every((action) =>
    decideConnectorAccess(policy, connector, action),
  );
}

export function decideConnectorAccess(
  policy: ConnectorAccessPolicySnapshot,
  connector: ConnectorAccessDescriptor,
  action: ConnectorAction,
): boolean {
  if (cleanupActions.has(action)) return true;
  const { mode, rules, blockedSources, blockedIds, fallbackMode = 'unrestricted' } = policy;
  if (blockedSources.includes(connector.source)) return false;
  if (connector.id !== undefined && blockedIds.includes(connector.id)) return false;
  if (!isServerAccessMode(mode)) return decideLegacyConnectorAccess(mode, connector);
  if (connector.source !== 'custom' || action !== 'execute') {
    return decideLegacyConnectorAccess(fallbackMode, connector);
  }
  return mode === 'allow_all' || rules.some((rule) => matchesConfiguredRule(rule, connector));
}

/** An empty rule matches nothing. */
function matchesConfiguredRule(
  rule: ConnectorAccessRule,
  connector: ConnectorAccessDescriptor,
): boolean {
  const wanted = Object.entries(rule).filter(([, value]) => value !== undefined);
  return (
    wanted.length > 0 &&
    wanted.every(([field, value]) => connector[field as keyof ConnectorAccessRule] === value)
  );
}

const pooledSources: Readonly<Record<string, { source: ConnectorAccessSource; hasId: boolean }>> = {
  market: { source: 'market', hasId: true },
  enterprise: { source: 'enterprise', hasId: true },
  plugin: { source: 'plugin', hasId: false },
  google: { source: 'google', hasId: false },
  custom: { source: 'custom', hasId: false },
  nkapp: { source: 'custom', hasId: false },
};

/** Returns the descriptor under which the policy judges a pool client. */
export function getPooledSourceAccessDescriptor(
  pooledSource: string,
  isInternal: boolean,
  id: string,
  config?: StoredServerConfig,
): ConnectorAccessDescriptor {
  const { source, hasId } = (Object.hasOwn(pooledSources, pooledSource) &&
    pooledSources[pooledSource]) || {
    source: isInternal ? 'internal' : 'legacy_builtin',
    hasId: true,
  };
  return {
    source,
    ...(hasId && { id }),
    ...(config?.url !== undefined && { origin: new URL(config.url).origin }),
    ...(config?.command !== undefined && { command: config.command }),
  };
}
