import type { CallToolResult, Tool } from '@modelcontextprotocol/client';
import { prepareIdentityConnectorAuth } from '#main/lib/mcp/connectors/connector-access.ts';
import { ConnectorError } from '#main/lib/mcp/connectors/connector-error.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { errorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorFailure, ConnectorRecord } from '#shared/mcp/connector.ts';
import { classifyConnectorDiagnosticFailure } from './connector-failure.ts';
import type { ServerConnection, ServerSurroundings } from './server-connection.ts';

interface InstanceParts {
  scope: LocalIdentityScope;
  record: ConnectorRecord;
  surroundings: ServerSurroundings;
  onChanged: () => void;
  log: CategoryLogger;
}

const firstRecoveryDelay = 1000;
const lastRecoveryDelay = 60_000;

/**
 * One server as one identity has configured it. It comes back by itself after a failure, each time later,
 * and at once when somebody calls it. A changed configuration is another instance.
 */
export class ConnectorInstance {
  readonly scope: LocalIdentityScope;
  readonly record: ConnectorRecord;
  readonly createdAt = Date.now();
  status: 'pending' | 'connected' | 'failed' | 'needs-auth' = 'pending';
  failure: ConnectorFailure | undefined;
  tools: Tool[] = [];
  readonly #parts: InstanceParts;
  readonly #closing = new AbortController();
  #connection: ServerConnection | undefined;
  #connectedAt = 0;
  #connecting: Promise<void> | undefined;
  #recoveryAttempt = 0;
  #recovery: NodeJS.Timeout | undefined;

  constructor(parts: InstanceParts) {
    this.scope = parts.scope;
    this.record = parts.record;
    this.#parts = parts;
  }

  /** Settles when the server is there or could not be reached; `status` says which. */
  async connect(): Promise<void> {
    if (this.#connection || this.#closing.signal.aborted) return;
    this.#connecting ??= this.#open().finally(() => (this.#connecting = undefined));
    await this.#connecting;
  }

  async callTool(
    name: string,
    input: Record<string, unknown>,
    caller: AbortSignal,
  ): Promise<CallToolResult> {
    const signal = AbortSignal.any([caller, this.#closing.signal]);
    try {
      await untilAborted(this.connect(), signal);
      const connection = this.#connection;
      if (!connection) {
        const isLocked = this.status === 'needs-auth';
        const code = isLocked ? 'AUTH_REQUIRED' : 'NOT_CONNECTED';
        throw new ConnectorError(`IDENTITY_CONNECTOR_${code}`, new Error(this.failure?.message));
      }
      if (!this.tools.some((tool) => tool.name === name)) {
        throw new ConnectorError('IDENTITY_CONNECTOR_TOOL_NOT_FOUND');
      }
      return await this.#call(connection, name, input, signal);
    } catch (error) {
      if (!this.#closing.signal.aborted) throw error;
      throw new ConnectorError('IDENTITY_CONNECTOR_INSTANCE_STALE', error);
    }
  }

  /** Settles when nothing of the server is left on this machine. */
  async close(): Promise<void> {
    this.#closing.abort();
    clearTimeout(this.#recovery);
    await this.#connecting;
    await this.#connection?.close();
  }

  async #call(
    connection: ServerConnection,
    name: string,
    input: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<CallToolResult> {
    try {
      return await connection.callTool(name, input, signal);
    } catch (error) {
      const { isSessionGone } = await import('./server-connection.ts');
      if (!isSessionGone(connection.lostBy)) throw connection.lostBy ?? error;
      await this.connect();
      if (!this.#connection) throw error;
      return this.#connection.callTool(name, input, signal);
    }
  }

  async #open(): Promise<void> {
    clearTimeout(this.#recovery);
    this.#recovery = undefined;
    this.#set('pending');
    const { signal } = this.#closing;
    try {
      const { connectServer } = await import('./server-connection.ts');
      const connection = await connectServer(
        prepareIdentityConnectorAuth(this.record),
        this.#parts.surroundings,
        {
          onToolsChanged: (tools) => {
            this.tools = tools;
            this.#parts.onChanged();
          },
          onLost: (reason) => this.#lose(reason),
        },
        signal,
      );
      this.#connection = connection;
      this.#connectedAt = Date.now();
      this.tools = connection.tools;
      this.#set('connected');
    } catch (error) {
      if (!signal.aborted) this.#lose(error);
    }
  }

  #lose(error: unknown): void {
    const livedLong = this.#connection && Date.now() - this.#connectedAt > lastRecoveryDelay;
    if (livedLong) this.#recoveryAttempt = 0;
    this.#connection = undefined;
    this.failure = classifyConnectorDiagnosticFailure(error);
    const { name } = this.record;
    this.#parts.log.warn('Connector failed', { name, code: this.failure.code });
    const isLocked =
      this.failure.code === 'authentication' ||
      errorCode(error) === 'IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED';
    if (isLocked) this.#set('needs-auth');
    else {
      this.#set('failed');
      this.#scheduleRecovery();
    }
  }

  #scheduleRecovery(): void {
    const delay = Math.min(lastRecoveryDelay, firstRecoveryDelay * 2 ** this.#recoveryAttempt++);
    this.#recovery = setTimeout(() => void this.connect(), delay).unref();
  }

  #set(status: ConnectorInstance['status']): void {
    this.status = status;
    if (status === 'connected') this.failure = undefined;
    this.#parts.onChanged();
  }
}
