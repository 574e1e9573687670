import { isDeepStrictEqual } from 'node:util';
import type {
  CallToolResult,
  ReadResourceResult,
  Resource,
  Tool,
} from '@modelcontextprotocol/client';
import { waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorFailure, ConnectorRecord } from '#shared/mcp/connector.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { resolveEffectiveConfig } from '../connectors/config-template.ts';
import { prepareIdentityConnectorAuth } from '../connectors/connector-auth.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import { runOutsideUpstreamRequestContext } from '../upstream/request-context.ts';
import { classifyConnectorDiagnosticFailure } from './connector-failure.ts';
import {
  connectExternalClient,
  type ExternalClient,
  type InstanceConnection,
} from './external-connection.ts';
import type { PoolClient, ToolCallOptions } from './pool-client.ts';
import { RecoveryTimer } from './recovery-timer.ts';
import { RefreshBreaker, refreshCooldownMs } from './refresh-breaker.ts';
import { sanitizeConnectorText, sanitizeError } from './sanitize-error.ts';
import type { ServerEnvironment } from './server-connection.ts';

interface InstanceDeps {
  scope: LocalIdentityScope;
  record: ConnectorRecord;
  environment: ServerEnvironment;
  /** Set for a connector whose backend is inside the application. */
  externalClient?: ExternalClient;
  onChanged: () => void;
  log: CategoryLogger;
}

const networkFailures = new Set(['connection_refused', 'connection_reset', 'dns', 'tls']);

/**
 * The connection to one revision of an identity's connector. After a failure it reconnects with back-off, and at
 * once when it is called.
 */
export class ConnectorInstance implements PoolClient {
  readonly scope: LocalIdentityScope;
  readonly record: ConnectorRecord;
  readonly name: string;
  readonly displayName: string;
  readonly source: string;
  readonly originalConfig: StoredServerConfig;
  readonly lazyLoadable: boolean | undefined;
  readonly identityBinding: PoolClient['identityBinding'];
  readonly externalClient: ExternalClient | undefined;
  readonly getAllowedTools: PoolClient['getAllowedTools'];
  readonly createdAt = Date.now();
  status: PoolClient['status'] = 'pending';
  diagnosticFailure: ConnectorFailure | undefined;
  tools: Tool[] = [];
  /** When the status or the tools last changed, in epoch milliseconds. */
  lastUpdated = Date.now();
  readonly #deps: InstanceDeps;
  readonly #closing = new AbortController();
  readonly #recovery = new RecoveryTimer();
  readonly #refreshBreaker = new RefreshBreaker();
  #connection: InstanceConnection | undefined;
  #connecting: Promise<void> | undefined;

  /** Aborts when the instance is closed. */
  readonly lease = this.#closing.signal;

  constructor(deps: InstanceDeps) {
    const { scope, record, externalClient, log } = deps;
    const { connectorId, configRevision } = record;
    this.#deps = deps;
    this.scope = scope;
    this.record = record;
    this.name = record.name;
    this.displayName = record.displayName;
    this.source = record.source;
    // The record's switch holds, because `enabled` in the configuration is only its initial value.
    this.originalConfig = {
      ...resolveEffectiveConfig(record.config, log),
      enabled: record.enabled,
    };
    this.lazyLoadable = this.originalConfig.lazyLoadable;
    this.identityBinding = { connectorId, configRevision };
    this.externalClient = externalClient;
    this.getAllowedTools = externalClient?.getAllowedTools?.bind(externalClient);
  }

  get isExternal(): boolean {
    return this.externalClient !== undefined;
  }

  /** Never rejects: `status` tells whether the connection was made. */
  async connect(): Promise<void> {
    if (this.#connection || this.lease.aborted) return;
    this.#connecting ??= runOutsideUpstreamRequestContext(() => this.#open()).finally(() => {
      this.#connecting = undefined;
    });
    await this.#connecting;
  }

  callTool(
    name: string,
    input: Record<string, unknown>,
    caller: AbortSignal,
    options?: ToolCallOptions,
  ): Promise<CallToolResult> {
    return this.#use(caller, (connection, signal) => {
      if (this.tools.some((tool) => tool.name === name)) {
        return connection.callTool(name, input, signal, options);
      }
      throw new ConnectorError('IDENTITY_CONNECTOR_TOOL_NOT_FOUND');
    });
  }

  /** Returns no resources if the server fails, so that it cannot hide those of the others. */
  async listResources(caller: AbortSignal): Promise<Resource[]> {
    try {
      return await this.#use(caller, (connection, signal) => connection.listResources(signal));
    } catch (error) {
      const fields = { name: this.name, error: this.#sanitize(errorMessage(error)) };
      this.#deps.log.warn('Failed to list resources of upstream', fields);
      return [];
    }
  }

  /** Refuses application views, which need their own access check. */
  async readResource(uri: string, caller: AbortSignal): Promise<ReadResourceResult> {
    if (/^ui:/i.test(uri)) throw new ConnectorError('MCP_CAPABILITY_DENIED');
    return this.#use(caller, (connection, signal) => connection.readResource(uri, signal));
  }

  /** Lists a connected server's tools again. If that fails, the previous tools are kept. */
  async refreshTools(): Promise<void> {
    const connection = this.#connection;
    if (!connection || this.#refreshBreaker.isOpen) return;
    try {
      const tools = await connection.listTools(this.lease);
      this.#refreshBreaker.recordSuccess();
      if (this.#connection !== connection) return;
      this.#setTools(tools);
      if (this.status === 'unhealthy') this.#set('connected');
    } catch (error) {
      if (!this.lease.aborted) this.#recordRefreshFailure(connection, error);
    }
  }

  /** Replaces the tools. Returns false unless `client` is this instance's external client. */
  updateExternalTools(client: ExternalClient, tools: Tool[]): boolean {
    if (this.externalClient !== client || !this.#connection) return false;
    client.tools = tools;
    this.tools = tools;
    this.#set('connected');
    return true;
  }

  /** Aborts the running calls, and resolves when the server's processes and sockets are gone. */
  async close(): Promise<void> {
    this.#closing.abort(new DOMException('MCP configuration was revoked', 'AbortError'));
    this.#recovery.cancel();
    await this.#connecting;
    await this.#connection?.close();
  }

  async #use<Result>(
    caller: AbortSignal,
    work: (connection: InstanceConnection, signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const signal = AbortSignal.any([caller, this.lease]);
    try {
      const connection = await this.#requireConnection(signal);
      try {
        return await untilAborted(work(connection, signal), signal);
      } catch (error) {
        const { isSessionGone } = await import('./server-connection.ts');
        // Only a request that was itself refused is repeated; any other may have had its effect already.
        if (!isSessionGone(error)) throw connection.lostBy ?? error;
        return await work(await this.#requireConnection(signal), signal);
      }
    } catch (error) {
      const sanitized = sanitizeError(error, this.originalConfig);
      if (this.lease.aborted) {
        throw new ConnectorError('IDENTITY_CONNECTOR_INSTANCE_STALE', sanitized);
      }
      if (error instanceof ConnectorError) throw error;
      this.#recordExecutionAuthFailure(error);
      if (this.status !== 'needs-auth') throw sanitized;
      throw new ConnectorError('IDENTITY_CONNECTOR_AUTH_REQUIRED', sanitized);
    }
  }

  /** A 401 means that the credential is no longer valid. A 403 may concern only this call, so it is not counted. */
  #recordExecutionAuthFailure(error: unknown): void {
    if (this.status === 'needs-auth') return;
    if (classifyConnectorDiagnosticFailure(error, true).httpStatus !== 401) return;
    this.#lose(error);
  }

  #recordRefreshFailure(connection: InstanceConnection, error: unknown): void {
    const { name } = this;
    const { log } = this.#deps;
    log.error('Failed to refresh tools from upstream', {
      name,
      error: this.#sanitize(errorMessage(error)),
    });
    if (this.#connection !== connection) return;
    if (this.#refreshBreaker.recordFailure(error)) {
      const fields = { name, cooldownMs: refreshCooldownMs };
      log.warn('Upstream refresh circuit-broken, skipping tool refresh during cooldown', fields);
      this.#set('unhealthy');
    }
    const { code } = classifyConnectorDiagnosticFailure(error, true);
    if (networkFailures.has(code)) this.#lose(error);
    else this.#recordExecutionAuthFailure(error);
  }

  #sanitize(text: string): string {
    return sanitizeConnectorText(text, this.originalConfig);
  }

  async #requireConnection(signal: AbortSignal): Promise<InstanceConnection> {
    await untilAborted(this.connect(), signal);
    if (this.#connection) return this.#connection;
    const code = this.status === 'needs-auth' ? 'AUTH_REQUIRED' : 'NOT_CONNECTED';
    throw new ConnectorError(
      `IDENTITY_CONNECTOR_${code}`,
      new Error(this.diagnosticFailure?.message),
    );
  }

  async #open(): Promise<void> {
    this.#recovery.cancel();
    this.#set('pending');
    const signal = this.lease;
    try {
      const connection = await this.#createConnection(signal);
      this.#connection = connection;
      this.#recovery.recordConnected();
      this.tools = connection.tools;
      this.#set('connected');
    } catch (error) {
      if (!signal.aborted) this.#lose(error);
    }
  }

  async #createConnection(signal: AbortSignal): Promise<InstanceConnection> {
    if (this.externalClient) return connectExternalClient(this.externalClient);
    const { connectServer } = await import('./server-connection.ts');
    return connectServer(prepareIdentityConnectorAuth(this.originalConfig), {
      ...this.#deps,
      signal,
      onToolsChanged: (tools) => this.#setTools(tools),
      onLost: (reason) => this.#lose(reason),
    });
  }

  /** Drops the connection. Unless the server has refused the credentials, a reconnection is scheduled. */
  #lose(error: unknown): void {
    void this.#connection?.close();
    this.#connection = undefined;
    const failure = classifyConnectorDiagnosticFailure(error, true);
    this.diagnosticFailure = { ...failure, message: this.#sanitize(failure.message) };
    this.#deps.log.warn('Connector failed', { name: this.name, code: failure.code });
    const needsAuth =
      failure.code === 'authentication' ||
      hasErrorCode(error, 'IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED');
    if (needsAuth) this.#recovery.cancel();
    else this.#recovery.schedule(() => void this.#recover());
    this.#set(needsAuth ? 'needs-auth' : 'failed');
  }

  async #recover(): Promise<void> {
    try {
      await waitForChatIdentityScope(this.scope, this.lease);
    } catch {
      // The identity has left or the instance was closed, so there is nothing to recover.
      return;
    }
    await this.connect();
  }

  #setTools(tools: Tool[]): void {
    if (isDeepStrictEqual(tools, this.tools)) return;
    this.tools = tools;
    this.lastUpdated = Date.now();
    this.#deps.onChanged();
  }

  #set(status: PoolClient['status']): void {
    this.status = status;
    this.lastUpdated = Date.now();
    if (status === 'connected') this.diagnosticFailure = undefined;
    this.#deps.onChanged();
  }
}
