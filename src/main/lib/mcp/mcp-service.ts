import type { Tool } from '@modelcontextprotocol/client';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type {
  ConnectorRecord,
  ConnectorState,
  ConnectorToolState,
  ShownServerConfig,
} from '#shared/mcp/connector.ts';
import type { McpServerConfig, ServerConfigEdit } from '#shared/mcp/server-config.ts';
import {
  type ConnectorAccessPolicySnapshot,
  type ConnectorAction,
  decideConnectorAccess,
  getPooledSourceAccessDescriptor,
} from './access/access-policy.ts';
import { ConnectorError } from './connectors/connector-error.ts';
import type { ConnectorDocument } from './connectors/connector-repository.ts';
import { findByName, type IdentityConnectorConfigStore } from './connectors/connector-store.ts';
import { editServerConfig } from './connectors/server-edit.ts';
import { isIdentityConnectorExecutionAllowed, type McpClientPool } from './servers/client-pool.ts';

interface Deps {
  store: IdentityConnectorConfigStore;
  pool: Pick<McpClientPool, 'instances' | 'onStateChange'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
}

/** What people do with their connectors in the settings. */
export class McpService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getServers(scope: LocalIdentityScope): ConnectorState[] {
    const { store, pool, accessPolicy } = this.#deps;
    const policy = accessPolicy();
    const { connectors, preferences } = store.snapshot(scope);
    const instances = pool.instances.snapshot(scope);
    return connectors.map((record) => {
      const { connectorId } = record;
      const instance = instances.find((known) => known.record.connectorId === connectorId);
      const isComing = isIdentityConnectorExecutionAllowed(policy, record);
      const status = instance?.status ?? (isComing ? 'pending' : 'disabled');
      const disabledTools = preferences.connectorDisabledTools[connectorId] ?? [];
      return {
        connectorId,
        name: record.name,
        displayName: record.displayName,
        status: record.claimState ? 'needs-setup' : status,
        failure: instance?.diagnosticFailure,
        tools: (instance?.tools ?? []).map((tool) => toToolState(tool, disabledTools)),
        config: toShownConfig(record.config),
      };
    });
  }

  /** Hears whenever `getServers` may have another answer. */
  readonly onChanged = (listener: (event: unknown) => void): Dispose => {
    const ends = [this.#deps.store.onChanged(listener), this.#deps.pool.onStateChange(listener)];
    return () => ends.forEach((end) => end());
  };

  createCustomMcpServer(scope: LocalIdentityScope, name: string, config: McpServerConfig): void {
    this.#assertAllowed({ source: 'custom', name, config }, 'configure');
    this.#deps.store.createCustom(scope, name, config);
  }

  updateCustomMcpServer(scope: LocalIdentityScope, name: string, edit: ServerConfigEdit): void {
    this.#deps.store.mutateSync(scope, (document) => {
      const record = requireCustom(document, name);
      this.#assertAllowed(record, 'configure');
      record.config = editServerConfig(record.config, edit);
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

  setConnectorToolEnabled(
    scope: LocalIdentityScope,
    name: string,
    toolName: string,
    enabled: boolean,
  ): void {
    this.#deps.store.mutateSync(scope, (document) => {
      const { connectorId } = requireRecord(document, name);
      const { connectorDisabledTools } = document.preferences;
      const disabled = new Set(connectorDisabledTools[connectorId]);
      if (enabled) disabled.delete(toolName);
      else disabled.add(toolName);
      connectorDisabledTools[connectorId] = Array.from(disabled);
    });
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

function toShownConfig(config: McpServerConfig): ShownServerConfig {
  const { timeout } = config;
  if (config.url === undefined) {
    const { command, env = {} } = config;
    return { type: 'stdio', command, timeout, secretNames: Object.keys(env) };
  }
  const { username, password, search, hash, href } = new URL(config.url);
  const isPlain = !username && !password && !search && !hash;
  return {
    type: config.type ?? 'http',
    url: isPlain ? href : undefined,
    timeout,
    secretNames: Object.keys(config.headers ?? {}),
  };
}
