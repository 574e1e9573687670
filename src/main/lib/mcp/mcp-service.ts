import type { Tool } from '@modelcontextprotocol/client';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type {
  ConnectorRecord,
  ConnectorState,
  ConnectorStatus,
  ConnectorToolState,
  ShownServerConfig,
} from '#shared/mcp/connector.ts';
import type {
  McpServerConfig,
  ServerConfigEdit,
  StoredServerConfig,
} from '#shared/mcp/server-config.ts';
import {
  type ConnectorAccessPolicySnapshot,
  type ConnectorAction,
  decideConnectorAccess,
  getPooledSourceAccessDescriptor,
} from './access/access-policy.ts';
import { ConnectorError } from './connectors/connector-error.ts';
import { type ConnectorDocument, findByName } from './connectors/connector-document.ts';
import type { IdentityConnectorConfigStore } from './connectors/connector-store.ts';
import { editServerConfig } from './connectors/server-edit.ts';
import {
  isIdentityConnectorExecutionAllowed,
  type McpClientPool,
  needsSetup,
} from './servers/client-pool.ts';
import type { PoolClientStatus } from './servers/pool-client.ts';
import { redactServerConfig } from './servers/sanitize-error.ts';

interface Deps {
  store: IdentityConnectorConfigStore;
  pool: Pick<McpClientPool, 'getStatusClients' | 'instances' | 'onStateChange' | 'reconnect'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  clientApprovals: Pick<ClientApprovals, 'approveConnector'>;
}

/** Implements the connector settings. */
export class McpService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getServers(scope: LocalIdentityScope): ConnectorState[] {
    const { store, pool, accessPolicy } = this.#deps;
    const policy = accessPolicy();
    const document = store.catalog(scope);
    const { connectors, preferences } = document;
    const clients = pool.getStatusClients(scope, document);
    return connectors.map((record) => {
      const { connectorId } = record;
      const instance = clients.find((known) => known.identityBinding?.connectorId === connectorId);
      const isAllowed = isIdentityConnectorExecutionAllowed(policy, record);
      const status = instance?.status ?? (isAllowed ? 'pending' : 'disabled');
      const disabledTools = areSwitchesLost(document)
        ? listToolNames(instance)
        : (preferences.connectorDisabledTools[connectorId] ?? []);
      return {
        connectorId,
        name: record.name,
        displayName: record.displayName,
        status: needsSetup(record) ? 'needs-setup' : toShownStatus(status),
        failure: instance?.diagnosticFailure,
        tools: (instance?.tools ?? []).map((tool) => toToolState(tool, disabledTools)),
        config: toShownConfig(record.config),
      };
    });
  }

  /** Fires whenever the result of `getServers` may have changed. */
  readonly onChanged = (listener: (event: unknown) => void): Dispose => {
    const disposals = [
      this.#deps.store.onChanged(listener),
      this.#deps.pool.onStateChange(listener),
    ];
    return () => disposals.forEach((dispose) => dispose());
  };

  /** Stores the connector once the organisation has approved it, if its profile asks for that. */
  async createCustomMcpServer(
    scope: LocalIdentityScope,
    name: string,
    config: McpServerConfig,
  ): Promise<void> {
    this.#assertAllowed({ source: 'custom', name, config }, 'configure');
    await this.#approve(scope, name, config);
    this.#deps.store.createCustom(scope, name, config);
  }

  /** An edit needs approval too, because it can turn an approved connector into any other. */
  async updateCustomMcpServer(
    scope: LocalIdentityScope,
    name: string,
    edit: ServerConfigEdit,
  ): Promise<void> {
    const { store } = this.#deps;
    const before = requireCustom(store.snapshot(scope), name);
    this.#assertAllowed(before, 'configure');
    const config = editServerConfig(before.config, edit);
    await this.#approve(scope, name, config);
    store.mutateSync(scope, (document) => {
      const record = requireCustom(document, name);
      if (
        record.connectorId !== before.connectorId ||
        record.configRevision !== before.configRevision
      ) {
        throw new ConnectorError('IDENTITY_CONNECTOR_REVISION_STALE');
      }
      record.config = config;
      delete record.claimState;
    });
  }

  removeServer(scope: LocalIdentityScope, name: string): void {
    this.#deps.store.mutateSync(scope, (document) => {
      const { connectorId } = requireCustom(document, name);
      document.connectors = document.connectors.filter(
        (record) => record.connectorId !== connectorId,
      );
      delete document.preferences.connectorDisabledTools[connectorId];
    });
  }

  setServerEnabled(scope: LocalIdentityScope, name: string, enabled: boolean): void {
    this.#deps.store.mutateSync(scope, (document) => {
      const record = requireRecord(document, name);
      this.#assertAllowed(record, enabled ? 'enable' : 'disable');
      record.enabled = enabled;
    });
  }

  /** Restarts one connector, for example after the user has fixed its server. */
  async reconnectServer(scope: LocalIdentityScope, name: string): Promise<void> {
    const { store, pool } = this.#deps;
    const record = requireRecord(store.catalog(scope), name);
    this.#assertAllowed(record, 'retry');
    await pool.reconnect(scope, record.name);
  }

  setConnectorToolEnabled(
    scope: LocalIdentityScope,
    name: string,
    toolName: string,
    enabled: boolean,
  ): void {
    this.#deps.store.mutateSync(scope, (document) => {
      const { connectorId } = requireRecord(document, name);
      if (areSwitchesLost(document)) this.#switchEverythingOff(scope, document);
      const { connectorDisabledTools } = document.preferences;
      const disabled = new Set(connectorDisabledTools[connectorId]);
      if (enabled) disabled.delete(toolName);
      else disabled.add(toolName);
      connectorDisabledTools[connectorId] = Array.from(disabled);
    });
  }

  async #approve(
    scope: LocalIdentityScope,
    name: string,
    config: StoredServerConfig,
  ): Promise<void> {
    await this.#deps.clientApprovals.approveConnector({
      name,
      config: redactServerConfig(config),
      digest: sha256Hex(JSON.stringify(config)),
    });
    assertLocalIdentityScope(scope);
  }

  /** Replaces unreadable switches, so that no tool that may have been off comes back on by itself. */
  #switchEverythingOff(scope: LocalIdentityScope, document: ConnectorDocument): void {
    const instances = this.#deps.pool.instances.snapshot(scope);
    for (const record of document.connectors) {
      const { connectorId } = record;
      const tools = listToolNames(
        instances.find((known) => known.record.connectorId === connectorId),
      );
      document.preferences.connectorDisabledTools[connectorId] = tools;
      // Its tools are not known now, so the whole connector is switched off.
      if (tools.length === 0) record.enabled = false;
    }
  }

  #assertAllowed(
    { source, name, config }: Pick<ConnectorRecord, 'source' | 'name' | 'config'>,
    action: ConnectorAction,
  ): void {
    const connector = getPooledSourceAccessDescriptor(source, false, name, config);
    if (decideConnectorAccess(this.#deps.accessPolicy(), connector, action)) return;
    throw new ConnectorError('IDENTITY_CONNECTOR_ACCESS_DENIED');
  }
}

function areSwitchesLost({ unreadablePreferences = [] }: ConnectorDocument): boolean {
  return unreadablePreferences.includes('connectorDisabledTools');
}

function listToolNames(instance: { tools: readonly Tool[] } | undefined): string[] {
  return instance?.tools.map(({ name }) => name) ?? [];
}

function requireRecord(document: ConnectorDocument, name: string): ConnectorRecord {
  const record = findByName(document, name);
  if (!record) throw new ConnectorError('IDENTITY_CONNECTOR_NOT_FOUND');
  return record;
}

function requireCustom(document: ConnectorDocument, name: string): ConnectorRecord {
  const record = requireRecord(document, name);
  if (record.source === 'custom') return record;
  throw new ConnectorError('IDENTITY_CONNECTOR_PROTECTED_FIELD');
}

function toToolState(tool: Tool, disabledTools: readonly string[]): ConnectorToolState {
  const { name, description, annotations } = tool;
  const title = tool.title ?? annotations?.title;
  return { name, title, description, enabled: !disabledTools.includes(name) };
}

function toShownStatus(status: PoolClientStatus | 'disabled'): ConnectorStatus {
  return status === 'discovering' || status === 'authenticating' ? 'needs-auth' : status;
}

function toShownConfig(config: StoredServerConfig): ShownServerConfig {
  const { timeout } = config;
  if (config.url === undefined) {
    const { command, env = {} } = config;
    return { type: 'stdio', command, timeout, secretNames: Object.keys(env) };
  }
  const { username, password, search, hash, href } = new URL(config.url);
  const isPlain = !username && !password && !search && !hash;
  return {
    type: config.type === 'sse' ? 'sse' : 'http',
    url: isPlain ? href : undefined,
    timeout,
    secretNames: Object.keys(config.headers ?? {}),
  };
}
