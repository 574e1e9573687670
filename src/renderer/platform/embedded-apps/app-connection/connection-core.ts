import type { Implementation } from '@modelcontextprotocol/client';
import { App } from '@modelcontextprotocol/ext-apps';
import { AppBridge } from '@modelcontextprotocol/ext-apps/app-bridge';
import type { Dispose } from '#shared/async/disposable.ts';
import { selectAgentEventProtocol } from '#shared/embedded-apps/agent-event-capabilities.ts';
import { appError, connectionClosed } from '#shared/embedded-apps/errors.ts';
import { isSafeInteger } from '#shared/embedded-apps/json-data.ts';
import type { JsonRpcNotification } from '#shared/embedded-apps/json-rpc.ts';
import { parseRequestOptions, type RequestOptions } from '#shared/embedded-apps/options.ts';
import {
  AGENT_EVENT_METHODS,
  type AgentEventProtocol,
  ANNOTATIONS_EXTENSION,
} from '#shared/embedded-apps/protocol.ts';
import { isRecord } from '#shared/json.ts';
import { callAt } from '../call-at.ts';
import { AppJsonRpcConnection } from '../connection/app-json-rpc-connection.ts';
import type { MessageLease } from '../connection/message-budget.ts';
import { checkNotificationParams } from '../connection/method-schemas.ts';
import type { ConnectionHooks } from '../connection/types.ts';
import type { HostContextEvents } from '../host-context/host-context-events.ts';
import type { HostContextStore } from '../host-context/host-context-store.ts';
import type { AppTransport } from '../transports/app-transport.ts';
import {
  type AnyCapabilities,
  assertDeclared,
  fromWireCapabilities,
  isDeclared,
  promisedHostMethods,
} from './capabilities.ts';
import { CloseOperation } from './close-operation.ts';
import type { ConnectionRole, ConnectionState } from './connection-state.ts';
import { ErrorObservers } from './error-observers.ts';
import { Handshake } from './handshake.ts';
import type { LocalDefinition } from './local-definition.ts';
import { agentVersions, createAppEnd, createHostEnd, type OfficialEnd } from './official-end.ts';
import { RequestHandlers } from './request-handlers.ts';

export const TOOLS_CHANGED = 'notifications/tools/list_changed';

export interface PeerData {
  info: Implementation;
  capabilities: AnyCapabilities;
}

export type ClosingListener = (error: Error | undefined) => unknown;

/** The state of one end of a connection, from its construction until everything it held has been given back. */
export class ConnectionCore {
  readonly role: ConnectionRole;
  readonly end: OfficialEnd;
  readonly errors = new ErrorObservers();
  readonly handlers: RequestHandlers;
  readonly initializedListeners = new Set<() => unknown>();
  readonly closingListeners = new Set<ClosingListener>();
  readonly #handshake: Handshake;
  definition: LocalDefinition;
  state: ConnectionState = 'idle';
  agentProtocol: AgentEventProtocol | undefined;
  toolsObserver: ((params: unknown) => unknown) | undefined;
  closeObserver: (() => unknown) | undefined;
  #transport: AppTransport | undefined;
  #connection: AppJsonRpcConnection | undefined;
  #localData: MessageLease | undefined;
  #peerData: MessageLease<PeerData> | undefined;
  #deadline = Infinity;
  /** Ends the timer and the subscriptions that only matter until the connection is ready. */
  #endInitialization: Dispose = () => undefined;
  #rejectConnect: (error: Error) => void = () => undefined;
  #closing: CloseOperation | undefined;

  constructor(role: ConnectionRole, definition: LocalDefinition) {
    this.role = role;
    this.definition = definition;
    this.#handshake = this.#createHandshake();
    this.end =
      role === 'app'
        ? createAppEnd(this, definition, () => this.#handshake.confirmed !== undefined)
        : createHostEnd(this, definition, () => this.#handshake.confirm());
    const { official } = this.end;
    official.onerror = (error) => {
      if (!this.#connection?.isDeliveringResponse()) this.errors.report(error);
    };
    this.handlers = new RequestHandlers({
      engine: official as ConstructorParameters<typeof RequestHandlers>[0]['engine'],
      connection: () => this.connection,
      isReady: () => this.state === 'ready',
      isIdle: () => this.state === 'idle',
      isOpen: () => this.mutable,
      whenStarted: () => this.#handshake.whenStarted(),
      assertServed: (method) => assertDeclared(role, this.definition.capabilities, method),
    });
  }

  /** False once the connection is closing. */
  get mutable(): boolean {
    return this.state !== 'closing' && this.state !== 'closed';
  }

  get active(): boolean {
    return this.mutable && this.state !== 'idle';
  }

  /** Throws before `connect` and after the connection has closed. */
  get connection(): AppJsonRpcConnection {
    if (!this.#connection || !this.mutable) throw connectionClosed();
    return this.#connection;
  }

  /** The other end's records, once it has declared them. */
  get peer(): PeerData | undefined {
    return this.mutable ? this.#peerData?.value : undefined;
  }

  /** Returns the connection if one was opened, even if it is closing. */
  findConnection(): AppJsonRpcConnection | undefined {
    return this.#connection;
  }

  async connect(transport: AppTransport, options?: RequestOptions): Promise<void> {
    if (this.state !== 'idle') {
      throw appError('ConnectionStateError', 'Connection can be used only once');
    }
    const { timeout, signal } = parseRequestOptions(options, this.definition.initializationTimeout);
    if (this.role === 'app' && signal?.aborted) throw cancelled();
    assertTransport(transport);
    this.#assertPromisedHandlers();
    this.state = 'connecting';
    const failed = new Promise<never>((_resolve, reject) => {
      this.#rejectConnect = reject;
    });
    failed.catch(() => undefined);
    try {
      this.#deadline = performance.now() + timeout;
      this.#endInitialization = callAt(this.#deadline, () => this.#isActive());
      this.#open(transport);
      if (this.role === 'app' && signal) this.#followSignal(signal);
    } catch (error) {
      const unknown = appError('ConfigurationError', 'Connection setup failed');
      this.fail(error instanceof Error ? error : unknown);
      return failed;
    }
    await Promise.race([this.#initialize(timeout, signal), failed]);
  }

  /** Closes the connection because of an error. */
  fail(error: Error): void {
    if (!this.active) return;
    this.#rejectConnect(error);
    this.shutDown(error).catch(() => undefined);
  }

  shutDown(error?: Error): Promise<void> {
    if (this.#closing) return this.#closing.done;
    this.state = 'closing';
    const closing = new CloseOperation(this.definition.closeTimeout, (failure) =>
      this.#finish(failure),
    );
    this.#closing = closing;
    this.end.environment.close();
    this.end.agentEvents?.stop();
    for (const listener of this.closingListeners) this.errors.call(listener, error);
    this.closingListeners.clear();
    this.#endInitialization();
    this.#rejectConnect(connectionClosed());
    this.#handshake.close(connectionClosed());
    const connection = this.#connection;
    const transport = this.#transport;
    const closed = connection
      ? connection.close(error ?? connectionClosed())
      : transport && Promise.resolve(transport.close());
    this.handlers.clear();
    this.initializedListeners.clear();
    this.toolsObserver = undefined;
    this.definition = { ...this.definition, info: { name: '', version: '' }, capabilities: {} };
    this.#localData?.release();
    this.#peerData?.release();
    this.#localData = this.#peerData = undefined;
    if (transport) transport.onmessage = transport.onerror = transport.onclose = undefined;
    if (error) this.errors.report(error);
    closing.waitFor(closed);
    return closing.done;
  }

  #finish(failure: Error | undefined): void {
    this.state = 'closed';
    if (failure) this.errors.report(failure);
    const { closeObserver } = this;
    if (closeObserver) this.errors.call(closeObserver);
    this.closeObserver = undefined;
    this.errors.clear();
  }

  #createHandshake(): Handshake {
    return new Handshake({
      role: this.role,
      state: () => this.state,
      isActive: () => this.#isActive(),
      connection: () => this.connection,
      transportStarted: () => {
        this.state = 'initializing';
      },
      acceptApp: ({ appInfo, appCapabilities }) => {
        this.#rememberPeer({ info: appInfo, capabilities: appCapabilities });
        const { capabilities } = this.definition;
        this.agentProtocol = selectAgentEventProtocol(appCapabilities, capabilities);
        return (this.end.environment as HostContextStore).fixInitialization();
      },
      negotiate: ({ hostCapabilities }) => {
        const { capabilities } = this.definition;
        this.agentProtocol = selectAgentEventProtocol(capabilities, hostCapabilities);
        this.end.agentEvents?.negotiate(hostCapabilities);
      },
      acceptHost: () => {
        const { official, environment } = this.end;
        if (!(official instanceof App)) return;
        this.#rememberHost(official);
        (environment as HostContextEvents).initialize(official.getHostContext());
      },
      hostReady: () => this.#becomeReady(),
      receiveHostContext: (patch) =>
        (this.end.environment as HostContextEvents).receivePatch(patch),
      receiveToolsChanged: (params) => this.#receiveToolsChanged(params),
      admit: ({ method }, isEarly) => {
        const isLeftToApp =
          this.role === 'app' &&
          ['tools/list', 'tools/call'].includes(method) &&
          !this.definition.capabilities.tools;
        if ((isEarly || !this.handlers.get(method)) && !isLeftToApp) {
          this.handlers.refuse(method, isEarly);
        }
      },
      report: (error) => this.errors.report(error),
    });
  }

  #open(transport: AppTransport): void {
    this.#transport = transport;
    const { info, capabilities, limits } = this.definition;
    const wrapped = this.#handshake.wrap(transport);
    this.#connection = new AppJsonRpcConnection(wrapped, limits, this.#createHooks());
    this.#localData = this.#connection.reserveMessage({ info, capabilities }, true);
    this.end.environment.activate();
  }

  #createHooks(): ConnectionHooks {
    const handshake = this.#handshake;
    return {
      isOpen: () => this.active,
      onError: (error) => this.errors.report(error),
      onFatal: (error) => this.fail(error),
      onClose: () => void this.shutDown().catch(() => undefined),
      acceptsAgentEventStop: () =>
        this.role === 'host' && this.state === 'ready' && this.agentProtocol === 'v2',
      outgoingMessageLimit: (method) => this.#findMessageLimit(method),
      prepareOutgoing: (message) => handshake.prepareOutgoing(message),
      filterNotification: (message) => this.#acceptsAgentEvents(message),
      rejectBeforeReady: () => handshake.rejectsRequests,
      beforeReceive: (message) => handshake.receive(message),
      afterReceive: (message) => {
        if ('method' in message) this.handlers.restore(message.method);
      },
      capture: ({ method, params }) => this.handlers.admit(method, params),
    };
  }

  async #initialize(timeout: number, signal?: AbortSignal): Promise<void> {
    const { official } = this.end;
    try {
      if (official instanceof AppBridge) {
        await official.connect(this.connection);
        return;
      }
      await official.connect(this.connection, { timeout, ...(signal && { signal }) });
      if (!this.#isActive()) return;
      this.#rememberHost(official);
      this.#becomeReady();
      await Promise.resolve();
    } catch (error) {
      const failure = toInitializationError(error);
      this.fail(failure);
      throw failure;
    }
  }

  #becomeReady(): void {
    if (this.state === 'ready' || !this.#isActive()) return;
    this.state = 'ready';
    this.#endInitialization();
    this.#handshake.confirmed?.open();
    this.end.environment.ready();
    this.end.agentEvents?.ready(this.peer?.capabilities ?? {});
    const listeners = Array.from(this.initializedListeners);
    for (const listener of listeners) {
      if (this.state !== 'ready') return;
      this.errors.call(listener);
    }
  }

  /** Fails the connection if it has not become ready in time. */
  #isActive(): boolean {
    if (this.active && this.state !== 'ready' && performance.now() >= this.#deadline) {
      this.fail(initializationTimedOut());
    }
    return this.active;
  }

  #rememberHost(official: App): void {
    this.#rememberPeer({
      info: official.getHostVersion() ?? { name: '', version: '' },
      capabilities: fromWireCapabilities(official.getHostCapabilities() ?? {}),
    });
  }

  #rememberPeer(peer: PeerData): void {
    const lease = this.connection.reserveMessage(peer, true);
    this.#peerData?.release();
    this.#peerData = lease;
  }

  #receiveToolsChanged(params: unknown): void {
    const isValid = checkNotificationParams(TOOLS_CHANGED, params).valid;
    if (!isValid || !this.peer?.capabilities.tools?.listChanged) {
      this.errors.report(appError('ProtocolError', 'Invalid tool directory notification'));
      return;
    }
    const reason = appError('ToolListChangedError', 'Tool directory changed');
    this.connection.invalidateRequests('tools/list', reason);
    if (this.toolsObserver) this.errors.call(this.toolsObserver, params);
  }

  #findMessageLimit(method: string): number | undefined {
    if (!method.startsWith(`${ANNOTATIONS_EXTENSION}/`)) return undefined;
    const entry: unknown = this.peer?.capabilities.experimental?.[ANNOTATIONS_EXTENSION];
    const receive = isRecord(entry) ? entry.receive : undefined;
    const limit = isRecord(receive) ? receive.maxMessageBytes : undefined;
    return isSafeInteger(limit, 1) ? limit : undefined;
  }

  #acceptsAgentEvents({ method, params }: JsonRpcNotification): boolean {
    const version = agentVersions.find((each) =>
      Object.values(AGENT_EVENT_METHODS[each]).some((known) => known === method),
    );
    return !version || (this.end.agentEvents?.accepts(params, version) ?? true);
  }

  #followSignal(signal: AbortSignal): void {
    const abort = (): void => this.fail(cancelled());
    const endDeadline = this.#endInitialization;
    try {
      signal.addEventListener('abort', abort, { once: true });
    } catch (cause) {
      const message = 'Unable to subscribe to the abort signal';
      throw appError('ConfigurationError', message, { cause });
    }
    this.#endInitialization = () => {
      endDeadline();
      signal.removeEventListener('abort', abort);
    };
    if (signal.aborted) abort();
  }

  #assertPromisedHandlers(): void {
    if (this.role !== 'host') return;
    const { capabilities } = this.definition;
    const isKept = promisedHostMethods.every(
      (method) => !isDeclared('host', capabilities, method) || this.handlers.get(method),
    );
    if (!isKept) {
      throw appError('ConfigurationError', 'Declared host capability requires a handler');
    }
  }
}

const cancelled = (): Error => appError('AbortError', 'Connection cancelled');
const initializationTimedOut = (): Error =>
  appError('TimeoutError', 'Connection initialization timed out');

function toInitializationError(error: unknown): Error {
  if (!(error instanceof Error)) return appError('ProtocolError', 'Initialization failed');
  return 'code' in error && error.code === 'REQUEST_TIMEOUT' ? initializationTimedOut() : error;
}

function assertTransport(transport: Partial<AppTransport> | undefined): void {
  const methods = [transport?.start, transport?.send, transport?.close];
  if (methods.every((method) => typeof method === 'function')) return;
  throw appError('ConfigurationError', 'Invalid Transport');
}
