import type { RuntimePolicy } from '#main/lib/mcp/servers/pool-client.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { isDisplayText } from '#shared/apps/structure.ts';
import { isRecord } from '#shared/json.ts';
import {
  mcpServerConfigSchema,
  type StoredServerConfig,
  storedServerConfigSchema,
} from '#shared/mcp/server-config.ts';
import { NuvikWorkError } from '#shared/nuvikwork-error.ts';
import { createAppServerName } from '../constants.ts';
import type { InstalledApp } from './installed-app.ts';

const maxNameLength = 128;

/** Says which connector an agent of an application may use, and how. */
export interface AppConnectorBinding {
  readonly serverName: string;
  readonly agentId: string;
  readonly executionMode: 'mcp' | 'cli';
}

/** A connector that an application has added for its own agents, or that it takes from the host. */
export interface AppConnectorRecord {
  readonly serverName: string;
  readonly type: 'nkapp' | 'host';
  readonly visibility: 'private' | 'public';
  readonly enabled: boolean;
  readonly config: StoredServerConfig;
}

export function validateAppConnectorBinding(value: unknown): AppConnectorBinding {
  const { serverName, agentId, executionMode } = isRecord(value) ? value : {};
  if (serverName === undefined || agentId === undefined || executionMode === undefined) {
    throw invalidInput('Connector binding requires serverName, agentId and executionMode');
  }
  if (executionMode !== 'mcp' && executionMode !== 'cli') {
    throw invalidInput('Connector executionMode must be mcp or cli');
  }
  return {
    serverName: normalizeName(serverName, 'serverName'),
    agentId: normalizeName(agentId, 'agentId'),
    executionMode,
  };
}

function normalizeName(value: unknown, field: string): string {
  const name = typeof value === 'string' ? value.trim() : '';
  if (isDisplayText(name, maxNameLength)) return name;
  throw invalidInput(`Connector ${field} must be a text of 1 to ${maxNameLength} characters`);
}

/** Returns a copy of the configuration that an application submits for a connector. */
export function validateAppMcpConnectorConfig(
  serverName: string,
  config: unknown,
): StoredServerConfig {
  if (!isRecord(config)) throw invalidInput('Invalid MCP connector configuration');
  if ('enabled' in config) throw invalidInput('Use enabled outside config');
  const { type, command, url } = config;
  const isProgram = command !== undefined && (type === undefined || type === 'stdio');
  const isRemote = url !== undefined && type !== 'stdio';
  if (isProgram === isRemote || (command !== undefined && url !== undefined)) {
    throw invalidInput('Provide either command or an HTTP(S) URL matching the connector transport');
  }
  const stored = storedServerConfigSchema.safeParse(config);
  // Fields with this mark belong to the host, such as where a connector comes from.
  const isManaged = Object.keys(config).some((key) => key.startsWith('_'));
  if (!stored.success || isManaged) throw invalidInput('Invalid MCP connector configuration');
  const checked = mcpServerConfigSchema.safeParse(config);
  if (!checked.success) {
    const errors = checked.error.issues.map(({ message }) => `${serverName}: ${message}`);
    throw invalidInput(errors.join('; '));
  }
  return structuredClone(config) as StoredServerConfig;
}

/** A connector that only the agents of one application can use. */
export interface PrivateAppConnector {
  readonly name: string;
  readonly config: StoredServerConfig;
  readonly isBuiltin: false;
  readonly source: 'custom';
  readonly lazyLoadable: false;
  readonly runtimePolicy: RuntimePolicy & Required<Pick<RuntimePolicy, 'isAvailable'>>;
}

interface PrivateConnectorDeps {
  /** Returns the application's present record of that name. Throws if there is none any more. */
  readonly readCurrent: (serverName: string) => AppConnectorRecord;
  readonly isApplicationAvailable: () => boolean;
}

/** Returns the connector of a record. A change of the record makes it unavailable at once. */
export function buildPrivateAppConnector(
  { appId, installationId, operationId }: InstalledApp,
  { serverName, config }: AppConnectorRecord,
  { readCurrent, isApplicationAvailable }: PrivateConnectorDeps,
): PrivateAppConnector {
  const identity = { appId, installationId, packageOperationId: operationId, serverName, config };
  const digest = canonicalJsonDigest(config);
  const isAvailable = (): boolean => {
    if (!isApplicationAvailable()) return false;
    let current: AppConnectorRecord;
    try {
      current = readCurrent(serverName);
    } catch (error) {
      if (isUnavailable(error)) return false;
      throw error;
    }
    return (
      current.type === 'nkapp' &&
      current.enabled &&
      current.visibility === 'private' &&
      canonicalJsonDigest(current.config) === digest
    );
  };
  return {
    name: `nkc_${canonicalJsonDigest(identity).slice(0, 24)}`,
    config,
    isBuiltin: false,
    source: 'custom',
    lazyLoadable: false,
    runtimePolicy: {
      configurationOwner: createAppServerName(appId),
      toolExposure: 'scoped',
      isAvailable,
      ...(config.authType !== 'oauth' && { credentials: 'configuration' as const }),
    },
  };
}

function isUnavailable(error: unknown): boolean {
  const codes = ['CONNECTOR_NOT_FOUND', 'STORAGE_UNAVAILABLE', 'CAPABILITY_UNAVAILABLE'];
  return isRecord(error) && codes.includes(String(error.code));
}

export type AppConnectorSource =
  | { readonly kind: 'service' }
  | { readonly kind: 'host'; readonly hostServerName: string }
  | { readonly kind: 'private'; readonly config: PrivateAppConnector };

interface ResolverDeps extends PrivateConnectorDeps {
  readonly application: InstalledApp;
  readonly agentId: string;
  readonly signal: AbortSignal;
  readonly databases: {
    readonly listConnectors: (appId: string, agentId: string) => readonly AppConnectorRecord[];
  };
  /** Returns whether the connector is the MCP server of the application's own service. */
  readonly isServiceConnector: (connector: AppConnectorRecord) => boolean;
  readonly getHostServerName: (appId: string, connector: AppConnectorRecord) => string;
}

/** Returns the connectors of an application's agent, and where each of them comes from. */
export function createAppConnectorResolver(deps: ResolverDeps): {
  readonly connectors: readonly AppConnectorRecord[];
  readonly source: (connector: AppConnectorRecord) => AppConnectorSource;
} {
  const { application, agentId, signal, databases } = deps;
  signal.throwIfAborted();
  const bound = databases.listConnectors(application.appId, agentId);
  signal.throwIfAborted();
  return {
    connectors: bound.filter(({ enabled }) => enabled),
    source(connector) {
      if (deps.isServiceConnector(connector)) return { kind: 'service' };
      if (connector.type === 'host' || connector.visibility === 'public') {
        const hostServerName = deps.getHostServerName(application.appId, connector);
        return { kind: 'host', hostServerName };
      }
      return { kind: 'private', config: buildPrivateAppConnector(application, connector, deps) };
    },
  };
}

function invalidInput(message: string): NuvikWorkError {
  return new NuvikWorkError('INVALID_INPUT', message);
}
