import type {
  CallToolResult,
  ReadResourceResult,
  Resource,
  Tool,
} from '@modelcontextprotocol/client';
import { waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import { runOutsideUpstreamRequestContext } from '../upstream/request-context.ts';
import { ConnectorClient } from './connector-client.ts';
import { classifyConnectorDiagnosticFailure } from './connector-failure.ts';
import type { ExternalClient, InstanceConnection } from './external-connection.ts';
import { openConnection } from './open-connection.ts';
import {
  isAwaitingAuthorization,
  type McpAppReadContext,
  type PoolClient,
  type ToolCallOptions,
} from './pool-client.ts';
import { chooseRecovery } from '../upstream/recoverable-errors.ts';
import { RecoveryTimer } from './recovery-timer.ts';
import { RefreshBreaker, refreshCooldownMs } from './refresh-breaker.ts';
import { sanitizeError } from './sanitize-error.ts';

const networkFailures = new Set(['connection_refused', 'connection_reset', 'dns', 'tls']);

/**
 * The connection to one revision of an identity's connector. After a failure it reconnects with back-off, and at
 * once when it is called.
 */
export class ConnectorInstance extends ConnectorClient implements PoolClient {
  readonly #closing = new AbortController();
  readonly #recovery = new RecoveryTimer();
  readonly #refreshBreaker = new RefreshBreaker();
  #connection: InstanceConnection | undefined;
  #connecting: Promise<void> | undefined;

  /** Aborts when the instance is closed. */
  readonly lease = this.#closing.signal;

  /** Never rejects: `status` tells whether the connection was made. */
  async connect(): Promise<void> {
    // While the user signs in, the server would only refuse the connection again.
    if (this.#connection || this.lease.aborted || this.#isAuthorizing) return;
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
      const fields = { name: this.name, error: this.describe(error) };
      this.deps.log.warn('Failed to list resources of upstream', fields);
      return [];
    }
  }

  /** Refuses application views, which need their own access check. */
  async readResource(uri: string, caller: AbortSignal): Promise<ReadResourceResult> {
    if (/^ui:/i.test(uri)) throw new ConnectorError('MCP_CAPABILITY_DENIED');
    return this.#use(caller, (connection, signal) => connection.readResource(uri, signal));
  }

  /** Reads a view, if the caller's tool call has it before and after the read. */
  async readMcpAppResource(
    uri: string,
    { resourceUri, assertCurrent }: McpAppReadContext,
    caller: AbortSignal,
  ): Promise<ReadResourceResult> {
    if (!uri.startsWith('ui://') || uri !== resourceUri) {
      throw new ConnectorError('MCP_CAPABILITY_DENIED');
    }
    const signal = AbortSignal.any([caller, this.lease]);
    await assertCurrent();
    signal.throwIfAborted();
    const result = await this.#use(caller, (connection, use) => connection.readResource(uri, use));
    signal.throwIfAborted();
    await assertCurrent();
    signal.throwIfAborted();
    return result;
  }

  /** Lists a connected server's tools again. If that fails, the previous tools are kept. */
  async refreshTools(): Promise<void> {
    const connection = this.#connection;
    if (!connection || this.#refreshBreaker.isOpen) return;
    try {
      const tools = await connection.listTools(this.lease);
      this.#refreshBreaker.recordSuccess();
      if (this.#connection !== connection) return;
      this.setTools(tools);
      if (this.status === 'unhealthy') this.setStatus('connected');
    } catch (error) {
      if (!this.lease.aborted) this.#recordRefreshFailure(connection, error);
    }
  }

  /** Replaces the tools. Returns false unless `client` is this instance's external client. */
  updateExternalTools(client: ExternalClient, tools: Tool[]): boolean {
    if (this.externalClient !== client || !this.#connection) return false;
    client.tools = tools;
    this.setTools(tools);
    // Announcing an unchanged list would make engines list the tools again.
    if (this.status !== 'connected') this.setStatus('connected');
    return true;
  }

  /** Shows a stage of the user's sign-in as the status. Until it ends, the connector does not connect. */
  showSignIn(stage: 'discovering' | 'authenticating'): void {
    this.#recovery.cancel();
    this.setStatus(stage);
  }

  /** Ends a sign-in that was cancelled or has failed. `before` is the status that the connector had until then. */
  endSignIn(before: PoolClient['status'], failure?: unknown): void {
    if (failure !== undefined) {
      const recorded = this.recordFailure(failure);
      // Our own errors say what to do, while their causes are technical.
      const message = this.describe(failure);
      if (failure instanceof CodedError) this.diagnosticFailure = { ...recorded, message };
    }
    const isSettled = ['connected', 'unhealthy', 'needs-auth'].includes(before);
    this.setStatus(isSettled ? before : this.#connection ? 'connected' : 'failed');
    // The connection may have been lost during the sign-in.
    if (before !== 'needs-auth') void this.connect();
  }

  /** Marks the connector as awaiting a sign-in, because its authorisation can no longer be renewed. */
  markNeedsAuthAfterRefreshFailure(): void {
    this.#lose(new ConnectorError('IDENTITY_CONNECTOR_AUTH_REQUIRED'));
  }

  /** Starts a local server anew, with the environment of now, as soon as it runs no call. */
  async restartProgram(): Promise<void> {
    await this.#connecting;
    const connection = this.#connection;
    if (!connection || this.isExternal || this.originalConfig.url !== undefined) return;
    await connection.whenIdle();
    // A program that was started meanwhile has the new environment already.
    if (this.#connection !== connection || this.lease.aborted) return;
    connection.retire();
    this.#connection = undefined;
    const restart = async (): Promise<void> => {
      await connection.close();
      await this.#open();
    };
    this.#connecting = runOutsideUpstreamRequestContext(restart).finally(() => {
      this.#connecting = undefined;
    });
    await this.#connecting;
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
        const recovery = isSessionGone(error) ? 'repeat' : chooseRecovery(this, error);
        if (recovery !== 'keep')
          this.#markClientFailedForNetworkRecovery(connection, error, recovery);
        // Only a request that was itself refused is repeated; any other may have had its effect already.
        if (recovery !== 'repeat') {
          await this.#renewRefusedToken(error);
          throw connection.lostBy ?? error;
        }
        return await work(await this.#requireConnection(signal), signal);
      }
    } catch (error) {
      const sanitized = sanitizeError(error, this.originalConfig);
      if (this.lease.aborted) {
        throw new ConnectorError('IDENTITY_CONNECTOR_INSTANCE_STALE', sanitized);
      }
      if (hasErrorCode(error, 'IDENTITY_CONNECTOR_AUTH_REQUIRED') && this.#connection) {
        this.#lose(error);
      }
      if (error instanceof ConnectorError) throw error;
      if (!this.#recordExecutionAuthFailure(error)) throw sanitized;
      throw new ConnectorError('IDENTITY_CONNECTOR_AUTH_REQUIRED', sanitized);
    }
  }

  /** Makes the next call reconnect. The other running calls may still get their responses. */
  #markClientFailedForNetworkRecovery(
    connection: InstanceConnection,
    error: unknown,
    recovery: Exclude<ReturnType<typeof chooseRecovery>, 'keep'>,
  ): void {
    if (this.#connection !== connection) return;
    connection.retire();
    if (recovery !== 'reconnect-silently') {
      this.#lose(error);
      return;
    }
    const message = 'Dynamic-token server error, keeping connected status for silent recovery';
    this.deps.log.debug(message, { name: this.name });
    this.#connection = undefined;
    void connection.close();
  }

  /** Some servers refuse a token within a successful response. The next call then has a new one. */
  async #renewRefusedToken(error: unknown): Promise<void> {
    if (classifyConnectorDiagnosticFailure(error, true).httpStatus === 401) return;
    const { scope, environment, log } = this.deps;
    try {
      await environment.authorizations?.refreshOAuthTokenOnce(scope, this.connectionRecord, error);
    } catch (cause) {
      const fields = { name: this.name, error: this.describe(cause) };
      log.warn('Failed to renew a refused token', fields);
    }
  }

  /**
   * Returns whether the connector needs a new sign-in. A 401 means that the credential is no longer valid. A 403 may
   * concern only this call, so it is not counted.
   */
  #recordExecutionAuthFailure(error: unknown): boolean {
    if (this.status === 'needs-auth') return true;
    if (classifyConnectorDiagnosticFailure(error, true).httpStatus !== 401) return false;
    this.#lose(error);
    return true;
  }

  #recordRefreshFailure(connection: InstanceConnection, error: unknown): void {
    const { name } = this;
    const { log } = this.deps;
    log.error('Failed to refresh tools from upstream', {
      name,
      error: this.describe(error),
    });
    if (this.#connection !== connection) return;
    if (this.#refreshBreaker.recordFailure(error)) {
      const fields = { name, cooldownMs: refreshCooldownMs };
      log.warn('Upstream refresh circuit-broken, skipping tool refresh during cooldown', fields);
      this.setStatus('unhealthy');
    }
    const { code } = classifyConnectorDiagnosticFailure(error, true);
    if (networkFailures.has(code)) this.#lose(error);
    else this.#recordExecutionAuthFailure(error);
  }

  get #isAuthorizing(): boolean {
    return this.status === 'discovering' || this.status === 'authenticating';
  }

  async #requireConnection(signal: AbortSignal): Promise<InstanceConnection> {
    await untilAborted(this.connect(), signal);
    // The program may have begun to restart during the wait.
    if (!this.#connection && this.#connecting) await untilAborted(this.#connecting, signal);
    if (this.#connection) return this.#connection;
    const code = isAwaitingAuthorization(this) ? 'AUTH_REQUIRED' : 'NOT_CONNECTED';
    throw new ConnectorError(
      `IDENTITY_CONNECTOR_${code}`,
      new Error(this.diagnosticFailure?.message),
    );
  }

  async #open(): Promise<void> {
    this.#recovery.cancel();
    this.setStatus('pending');
    const signal = this.lease;
    try {
      const connection = await openConnection({
        ...this.deps,
        record: this.connectionRecord,
        signal,
        onToolsChanged: () => void this.refreshTools(),
        onLost: (reason) => this.#lose(reason),
      });
      this.#connection = connection;
      this.#recovery.recordConnected();
      this.tools = connection.tools;
      this.setStatus('connected');
    } catch (error) {
      if (!signal.aborted) this.#lose(error);
    }
  }

  /** Drops the connection. Unless the server has refused the credentials, a reconnection is scheduled. */
  #lose(error: unknown): void {
    void this.#connection?.close();
    this.#connection = undefined;
    // A sign-in that is under way goes on being shown. Its end reconnects.
    if (this.#isAuthorizing) return;
    const { code } = this.recordFailure(error);
    const needsAuth =
      code === 'authentication' ||
      hasErrorCode(
        error,
        'IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED',
        'IDENTITY_CONNECTOR_AUTH_REQUIRED',
      );
    if (needsAuth) this.#recovery.cancel();
    else this.#recovery.schedule(() => void this.#recover());
    this.setStatus(needsAuth ? 'needs-auth' : 'failed');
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
}
