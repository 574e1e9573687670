import { isDeepStrictEqual } from 'node:util';
import type {
  CallToolResult,
  ReadResourceResult,
  Resource,
  Tool,
} from '@modelcontextprotocol/client';
import { untilAborted } from '#shared/async/abort.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorFailure, ConnectorRecord } from '#shared/mcp/connector.ts';
import { prepareIdentityConnectorAuth } from '../connectors/connector-auth.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import { classifyConnectorDiagnosticFailure } from './connector-failure.ts';
import type { PoolClient } from './pool-client.ts';
import { RefreshBreaker } from './refresh-breaker.ts';
import type { ServerConnection, ServerEnvironment } from './server-connection.ts';

interface InstanceDeps {
  scope: LocalIdentityScope;
  record: ConnectorRecord;
  environment: ServerEnvironment;
  onChanged: () => void;
  log: CategoryLogger;
}

const firstRecoveryDelay = 1000;
const lastRecoveryDelay = 60_000;

/**
 * One server as one identity has configured it. It comes back by itself after a failure, each time later,
 * and at once when somebody calls it. A changed configuration is another instance.
 */
export class ConnectorInstance implements PoolClient {
  readonly scope: LocalIdentityScope;
  readonly record: ConnectorRecord;
  readonly createdAt = Date.now();
  status: PoolClient['status'] = 'pending';
  diagnosticFailure: ConnectorFailure | undefined;
  tools: Tool[] = [];
  readonly #deps: InstanceDeps;
  readonly #closing = new AbortController();
  #connection: ServerConnection | undefined;
  #connectedAt = 0;
  #connecting: Promise<void> | undefined;
  #recoveryAttempt = 0;
  #recovery: NodeJS.Timeout | undefined;
  readonly #refreshBreaker = new RefreshBreaker();

  constructor(deps: InstanceDeps) {
    this.scope = deps.scope;
    this.record = deps.record;
    this.#deps = deps;
  }

  get name(): string {
    return this.record.name;
  }

  get displayName(): string {
    return this.record.displayName;
  }

  get source(): string {
    return this.record.source;
  }

  get lazyLoadable(): boolean | undefined {
    return this.record.config.lazyLoadable;
  }

  get identityBinding(): PoolClient['identityBinding'] {
    const { connectorId, configRevision } = this.record;
    return { connectorId, configRevision };
  }

  /** Settles when the server is there or could not be reached; `status` says which. */
  async connect(): Promise<void> {
    if (this.#connection || this.#closing.signal.aborted) return;
    this.#connecting ??= this.#open().finally(() => (this.#connecting = undefined));
    await this.#connecting;
  }

  callTool(
    name: string,
    input: Record<string, unknown>,
    caller: AbortSignal,
  ): Promise<CallToolResult> {
    return this.#use(caller, (connection, signal) => {
      if (this.tools.some((tool) => tool.name === name)) {
        return connection.callTool(name, input, signal);
      }
      throw new ConnectorError('IDENTITY_CONNECTOR_TOOL_NOT_FOUND');
    });
  }

  /** None of a server that does not answer, so that those of the others are seen. */
  async listResources(caller: AbortSignal): Promise<Resource[]> {
    try {
      return await this.#use(caller, (connection, signal) => connection.listResources(signal));
    } catch (error) {
      const facts = { name: this.name, error: errorMessage(error) };
      this.#deps.log.warn('Failed to list resources of upstream', facts);
      return [];
    }
  }

  /** Views of applications are read by their own way, which knows who may see them. */
  async readResource(uri: string, caller: AbortSignal): Promise<ReadResourceResult> {
    if (/^ui:/i.test(uri)) throw new ConnectorError('MCP_CAPABILITY_DENIED');
    return this.#use(caller, (connection, signal) => connection.readResource(uri, signal));
  }

  /** Asks a connected server for its tools. When it does not answer, those that it had stay. */
  async refreshTools(): Promise<void> {
    const connection = this.#connection;
    if (!connection || this.#refreshBreaker.isOpen) return;
    try {
      const tools = await connection.listTools(this.#closing.signal);
      this.#refreshBreaker.recordSuccess();
      if (this.#connection === connection) this.#setTools(tools);
    } catch (error) {
      if (this.#closing.signal.aborted) return;
      const facts = { name: this.name, error: errorMessage(error) };
      this.#deps.log.warn('Failed to refresh tools from upstream', facts);
      if (this.#refreshBreaker.recordRefreshFailure(error)) {
        this.#deps.log.warn('Upstream refresh circuit-broken', { name: this.name });
      }
    }
  }

  /** Settles when nothing of the server is left on this machine. */
  async close(): Promise<void> {
    this.#closing.abort();
    clearTimeout(this.#recovery);
    await this.#connecting;
    await this.#connection?.close();
  }

  async #use<Result>(
    caller: AbortSignal,
    work: (connection: ServerConnection, signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const signal = AbortSignal.any([caller, this.#closing.signal]);
    try {
      const connection = await this.#requireConnection(signal);
      try {
        return await work(connection, signal);
      } catch (error) {
        const { isSessionGone } = await import('./server-connection.ts');
        if (!isSessionGone(connection.lostBy)) throw connection.lostBy ?? error;
        return await work(await this.#requireConnection(signal), signal);
      }
    } catch (error) {
      if (this.#closing.signal.aborted) {
        throw new ConnectorError('IDENTITY_CONNECTOR_INSTANCE_STALE', error);
      }
      if (this.status !== 'needs-auth' || error instanceof ConnectorError) throw error;
      throw new ConnectorError('IDENTITY_CONNECTOR_AUTH_REQUIRED', error);
    }
  }

  async #requireConnection(signal: AbortSignal): Promise<ServerConnection> {
    await untilAborted(this.connect(), signal);
    if (this.#connection) return this.#connection;
    const code = this.status === 'needs-auth' ? 'AUTH_REQUIRED' : 'NOT_CONNECTED';
    throw new ConnectorError(
      `IDENTITY_CONNECTOR_${code}`,
      new Error(this.diagnosticFailure?.message),
    );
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
        this.#deps.environment,
        {
          onToolsChanged: (tools) => this.#setTools(tools),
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
    this.diagnosticFailure = classifyConnectorDiagnosticFailure(error);
    const { name } = this.record;
    this.#deps.log.warn('Connector failed', { name, code: this.diagnosticFailure.code });
    const isLocked =
      this.diagnosticFailure.code === 'authentication' ||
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

  #setTools(tools: Tool[]): void {
    if (isDeepStrictEqual(tools, this.tools)) return;
    this.tools = tools;
    this.#deps.onChanged();
  }

  #set(status: PoolClient['status']): void {
    this.status = status;
    if (status === 'connected') this.diagnosticFailure = undefined;
    this.#deps.onChanged();
  }
}
