import type { Implementation } from '@modelcontextprotocol/client';
import type { App } from '@modelcontextprotocol/ext-apps';
import type { AppBridge } from '@modelcontextprotocol/ext-apps/app-bridge';
import {
  appError,
  RPC_INVALID_PARAMS,
  RPC_SERVER_ERROR,
  RpcError,
} from '#shared/embedded-apps/errors.ts';
import { copyJson, measureJson } from '#shared/embedded-apps/json-data.ts';
import type { JsonObject } from '#shared/embedded-apps/json-rpc.ts';
import { parseRequestOptions, type RequestOptions } from '#shared/embedded-apps/options.ts';
import { AGENT_EVENT_METHODS, type AgentEventProtocol } from '#shared/embedded-apps/protocol.ts';
import type { AgentEventRelay } from '../agent-events/agent-event-relay.ts';
import type { AgentEventListener } from '../agent-events/types.ts';
import type { MessageLease } from '../connection/message-budget.ts';
import { checkNotificationParams } from '../connection/method-schemas.ts';
import type { MethodCodec } from '../connection/types.ts';
import type { HostContext } from '../host-context/host-context.ts';
import type { HostContextEvent, HostContextEvents } from '../host-context/host-context-events.ts';
import type { AppTransport } from '../transports/app-transport.ts';
import { checkAgentNotification } from './agent-notifications.ts';
import {
  type AnyCapabilities,
  type AppCapabilities,
  assertDeclared,
  type HostCapabilities,
} from './capabilities.ts';
import { type ClosingListener, ConnectionCore, TOOLS_CHANGED } from './connection-core.ts';
import type { ConnectionRole, ConnectionState } from './connection-state.ts';
import type { ErrorObserver } from './error-observers.ts';
import { type ConnectionOptions, parseLocalDefinition } from './local-definition.ts';
import type { Admission, RequestHandler } from './request-handlers.ts';

const otherRole = { app: 'host', host: 'app' } as const;

/**
 * One end of the connection between a page and the application document that it embeds. It runs the handshake,
 * enforces the limits and deadlines, and owns the request handlers. It serves a single connection.
 */
export class AppHostConnection {
  readonly #core: ConnectionCore;

  constructor(
    role: ConnectionRole,
    info: Implementation,
    capabilities: HostCapabilities | AppCapabilities,
    options?: ConnectionOptions,
  ) {
    const definition = parseLocalDefinition(role, info, capabilities, options);
    this.#core = new ConnectionCore(role, definition);
  }

  getState(): ConnectionState {
    return this.#core.state;
  }

  /** Returns false once the connection is closing. */
  mutable(): boolean {
    return this.#core.mutable;
  }

  active(): boolean {
    return this.#core.active;
  }

  get onerror(): ErrorObserver | undefined {
    return this.#core.errors.observer;
  }

  set onerror(observer: ErrorObserver | undefined) {
    this.#core.errors.observer = this.#checkObserver(observer);
  }

  get onclose(): (() => unknown) | undefined {
    return this.#core.closeObserver;
  }

  set onclose(observer: (() => unknown) | undefined) {
    this.#core.closeObserver = this.#checkObserver(observer);
  }

  addErrorListener(listener: ErrorObserver): void {
    this.#assertListener(listener, 'Expected an error listener');
    this.#core.errors.listeners.add(listener);
  }

  removeErrorListener(listener: ErrorObserver): void {
    this.#core.errors.listeners.delete(listener);
  }

  setDiagnosticErrorObserver(observer: ErrorObserver | undefined): void {
    this.#core.errors.diagnosticObserver = this.#checkObserver(observer);
  }

  /** The listener gets the closing error, if there is one, when closing starts. */
  addClosing(listener: ClosingListener): void {
    this.#core.closingListeners.add(listener);
  }

  removeClosing(listener: ClosingListener): void {
    this.#core.closingListeners.delete(listener);
  }

  addInitialized(listener: () => unknown): void {
    this.#assertListener(listener, 'Expected an initialized listener');
    this.#core.initializedListeners.add(listener);
  }

  removeInitialized(listener: () => unknown): void {
    this.#core.initializedListeners.delete(listener);
  }

  reportError(error: Error): void {
    this.#core.errors.report(error);
  }

  /**
   * Connects over a transport. For an application it resolves when the connection is ready, and for a host when the
   * transport has started.
   */
  connect(transport: AppTransport, options?: RequestOptions): Promise<void> {
    return this.#core.connect(transport, options);
  }

  /** Closes the connection. Every call returns the same promise. */
  close(): Promise<void> {
    return this.#core.shutDown();
  }

  /** Installs the handler of a request method, or removes it. `admission` is called when a request arrives. */
  setHandler(method: string, handler: RequestHandler | undefined, admission?: Admission): void {
    this.#core.handlers.set(method, handler, admission);
  }

  getHandler(method: string): RequestHandler | undefined {
    return this.#core.handlers.get(method);
  }

  registerExtensionMethod(method: string, codec: MethodCodec, builtin = false): void {
    this.#core.handlers.registerExtension(method, codec, builtin);
  }

  removeExtensionMethod(method: string): void {
    this.#core.handlers.removeExtension(method);
    const connection = this.#core.findConnection();
    const reason = appError('ConnectionClosedError', 'Extension is disposed');
    connection?.invalidateRequests(method, reason);
    connection?.abortIncomingExtension(method, reason);
  }

  async requestExtension(
    method: string,
    params?: unknown,
    options?: RequestOptions,
  ): Promise<unknown> {
    this.#assertReady();
    const { connection, end, handlers } = this.#core;
    const codec = handlers.codecOf(method);
    if (!codec) throw appError('ConnectionStateError', 'Extension is disposed');
    return connection.request(end.official, method, params, options, { codec });
  }

  setNotificationHandler(method: string, observer: (params: unknown) => unknown): void {
    if (method !== TOOLS_CHANGED || typeof observer !== 'function') {
      throw appError('ConfigurationError', 'Unknown notification or invalid observer');
    }
    this.#assertMutable();
    this.#core.toolsObserver = observer;
  }

  removeNotificationHandler(method: string): void {
    if (method !== TOOLS_CHANGED) throw appError('ConfigurationError', 'Unknown notification');
    this.#core.toolsObserver = undefined;
  }

  /** Sends a request. `control` marks the one that stops agent events, which always gets through. */
  async request(
    method: string,
    params?: unknown,
    options?: RequestOptions,
    control = false,
  ): Promise<unknown> {
    this.#assertReady();
    parseRequestOptions(options);
    const { connection, definition, end, peer, role } = this.#core;
    const { maxMessageBytes } = definition.limits;
    const bytes = params === undefined ? 0 : measureJson(params, maxMessageBytes);
    if (bytes === undefined) {
      throw new RpcError(RPC_INVALID_PARAMS, 'Expected JSON request parameters');
    }
    if (bytes > maxMessageBytes) {
      throw appError('ResourceLimitError', 'Request exceeds the byte limit');
    }
    assertDeclared(otherRole[role], peer?.capabilities ?? {}, method);
    return connection.request(end.official, method, params, options, { control });
  }

  async sendToolListChanged(params?: JsonObject, fatal = false): Promise<void> {
    this.#assertReady();
    const { connection, definition, end, role } = this.#core;
    const { tools, serverTools } = definition.capabilities;
    if (!(role === 'app' ? tools : serverTools)?.listChanged) {
      throw new RpcError(RPC_SERVER_ERROR, 'Tool directory notifications are not supported');
    }
    if (!checkNotificationParams(TOOLS_CHANGED, params).valid) {
      throw new RpcError(RPC_INVALID_PARAMS, 'Invalid notification parameters');
    }
    const settings = { fatalOnSendFailure: true, fatalOnFailure: fatal };
    await connection.notify(end.official, TOOLS_CHANGED, params, settings);
  }

  /** Host: sends agent events, or the terminal error that ends them. */
  async sendAgentNotification(
    terminal: boolean,
    params: JsonObject,
    version: AgentEventProtocol = 'v1',
  ): Promise<void> {
    this.#assertReady();
    if (this.#core.role !== 'host') {
      throw appError('ConnectionStateError', 'Connection is not ready');
    }
    const { agentProtocol: selected, connection, definition, end, peer } = this.#core;
    const method = AGENT_EVENT_METHODS[version][terminal ? 'error' : 'events'];
    const agreement = { selected, host: definition.capabilities, app: peer?.capabilities };
    checkAgentNotification({ method, params, terminal, version }, agreement);
    const settings = { closeOnTimeout: false, control: terminal };
    await connection.notify(end.official, method, params, settings);
  }

  getLocalCapabilities(): AnyCapabilities {
    return copyJson(this.#core.definition.capabilities);
  }

  getPeerInfo(): Implementation | undefined {
    const { peer } = this.#core;
    return peer && copyJson(peer.info);
  }

  getPeerCapabilities(): AnyCapabilities | undefined {
    const { peer } = this.#core;
    return peer && copyJson(peer.capabilities);
  }

  getHostContext(): HostContext | undefined {
    return this.#appEnd().environment.getHostContext();
  }

  /** Application: the host's theme and language. */
  getAppUi(): HostContextEvents['ui'] {
    return this.#appEnd().environment.ui;
  }

  addHostContextListener(event: string, listener: (event: HostContextEvent) => unknown): void {
    this.#appEnd().environment.addEventListener(event, listener);
  }

  removeHostContextListener(event: string, listener: (event: HostContextEvent) => unknown): void {
    this.#appEnd().environment.removeEventListener(event, listener);
  }

  addAgentEventListener(listener: AgentEventListener): void {
    this.#assertMutable();
    this.#appEnd().agentEvents.add(listener);
  }

  removeAgentEventListener(listener: AgentEventListener): void {
    this.#appEnd().agentEvents.remove(listener);
  }

  prepareAgentEventRelay(): AgentEventRelay {
    const { agentEvents } = this.#appEnd();
    if (this.#core.state !== 'idle') {
      throw appError('ConfigurationError', 'Prepare an App relay before connect');
    }
    return agentEvents.prepareRelay();
  }

  /** Returns the MCP library's application object, for calls that this class does not wrap. */
  getOfficialApp(): App {
    return this.#appEnd().official;
  }

  /** Returns the MCP library's bridge object, for calls that this class does not wrap. */
  getOfficialBridge(): AppBridge {
    return this.#hostEnd().official;
  }

  /** Host: replaces the whole context that the application knows. */
  async setHostContext(context: HostContext): Promise<void> {
    await this.#hostEnd().environment.setHostContext(context);
  }

  async sendHostContextChange(patch: HostContext): Promise<void> {
    await this.#hostEnd().environment.sendHostContextChange(patch);
  }

  async setTheme(theme: 'light' | 'dark'): Promise<void> {
    await this.#hostEnd().environment.setTheme(theme);
  }

  async setLanguage(locale: string): Promise<void> {
    await this.#hostEnd().environment.setLanguage(locale);
  }

  /** Copies a value into the connection's memory budget until the lease is released. */
  reserveAgentData<Value>(value: Value): MessageLease<Value> {
    return this.#core.connection.reserveMessage(value);
  }

  /** Throws if a handler may not return the result. `signal` is the one that the handler was given. */
  assertIncomingResult({ signal }: { signal: AbortSignal }, result: unknown): void {
    this.#core.connection.assertIncomingResult(signal, result);
  }

  /** Counts a value against the budget until the incoming request is over. */
  retainIncoming({ signal }: { signal: AbortSignal }, value: unknown): void {
    this.#core.connection.holdIncoming(signal, value);
  }

  assertLocalMessageSize(value: unknown): void {
    const { maxMessageBytes } = this.#core.definition.limits;
    const bytes = measureJson(value, maxMessageBytes);
    if (bytes === undefined) throw appError('ConfigurationError', 'Expected JSON configuration');
    if (bytes > maxMessageBytes) {
      throw appError('ResourceLimitError', 'Local definition exceeds the byte limit');
    }
  }

  #appEnd() {
    const { end } = this.#core;
    if (end.agentEvents) return end;
    throw appError('ConfigurationError', 'Not an App');
  }

  #hostEnd() {
    const { end } = this.#core;
    if (!end.agentEvents) return end;
    throw appError('ConfigurationError', 'Not a host');
  }

  #assertReady(): void {
    if (this.#core.state === 'ready') return;
    throw appError('ConnectionStateError', 'Connection is not ready');
  }

  #assertMutable(): void {
    if (this.#core.mutable) return;
    throw appError('ConnectionStateError', 'Connection is closed');
  }

  #checkObserver<Observer>(observer: Observer): Observer {
    if (observer === undefined) return observer;
    this.#assertListener(observer, 'Expected a callback');
    return observer;
  }

  #assertListener(listener: unknown, message: string): void {
    if (typeof listener !== 'function') throw appError('ConfigurationError', message);
    this.#assertMutable();
  }
}
