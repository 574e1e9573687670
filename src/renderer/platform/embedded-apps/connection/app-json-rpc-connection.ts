import type { JSONRPCMessage, RequestId } from '@modelcontextprotocol/client';
import { connectionClosed, transportError } from '#shared/embedded-apps/errors.ts';
import type { JsonObject, JsonRpcMessage } from '#shared/embedded-apps/json-rpc.ts';
import type { RequestLimits, RequestOptions } from '#shared/embedded-apps/options.ts';
import type { AppTransport } from '../transports/app-transport.ts';
import { runAll } from '../transports/run-all.ts';
import type { ConnectionContext } from './connection-context.ts';
import { type IncomingHandler, IncomingRequests } from './incoming-requests.ts';
import { MessageBudget, type MessageLease } from './message-budget.ts';
import { MessageReceiver } from './message-receiver.ts';
import { MessageSender } from './message-sender.ts';
import { OutgoingRequests } from './outgoing-requests.ts';
import type {
  ConnectionHooks,
  MethodCodec,
  NotificationSettings,
  PreparedNotification,
  ProtocolEngine,
  RequestSettings,
} from './types.ts';

/**
 * The message layer between the MCP library's protocol engine and one transport. It bounds memory, requests and
 * sends in both directions, and lets no failure of this side reach the other except an `RpcError`.
 */
export class AppJsonRpcConnection implements AppTransport {
  onmessage?: AppTransport['onmessage'];
  onerror?: AppTransport['onerror'];
  onclose?: AppTransport['onclose'];
  readonly #transport: AppTransport;
  readonly #hooks: ConnectionHooks;
  readonly #budget: MessageBudget;
  readonly #incoming: IncomingRequests;
  readonly #receiver: MessageReceiver;
  readonly #sender: MessageSender;
  readonly #outgoing: OutgoingRequests;
  #closing: Promise<void> | undefined;

  constructor(transport: AppTransport, limits: RequestLimits, hooks: ConnectionHooks) {
    this.#transport = transport;
    this.#hooks = hooks;
    this.#budget = new MessageBudget(limits);
    const context: ConnectionContext = {
      limits,
      hooks,
      budget: this.#budget,
      isOpen: () => this.open(),
      fail: (error) => this.#fail(error as Error),
      report: (error) => hooks.onError(error),
    };
    this.#incoming = new IncomingRequests(context);
    this.#receiver = new MessageReceiver(context, this.#incoming, (message) =>
      this.onmessage?.(message),
    );
    this.#sender = new MessageSender(context, this.#incoming, transport);
    this.#outgoing = new OutgoingRequests({
      context,
      sender: this.#sender,
      getReceivedResult: () => this.#receiver.receivedResult,
    });
  }

  /** The bytes of all messages and values that the connection keeps. */
  get retainedBytes(): number {
    return this.#budget.retainedBytes;
  }

  open(): boolean {
    return !this.#closing && this.#hooks.isOpen();
  }

  /** Returns true while the engine is handling a response. */
  isDeliveringResponse(): boolean {
    return this.#receiver.isDeliveringResponse;
  }

  async start(): Promise<void> {
    if (this.#closing) throw connectionClosed();
    this.#transport.onmessage = (message) => this.#receiver.receive(message);
    this.#transport.onerror = (cause) => {
      if (this.#closing) return;
      const error = transportError('Transport error', cause);
      if (error.fatal) this.#fail(error);
      else this.#hooks.onError(error);
    };
    this.#transport.onclose = () => {
      this.#hooks.onClose?.();
      this.close().catch(() => undefined);
    };
    await this.#transport.start();
  }

  /** Sends a message of the engine. Completes when the transport has accepted it. */
  send(...[message]: Parameters<AppTransport['send']>): Promise<void> {
    return this.#sender.send(message);
  }

  /** Fails everything in flight with `reason` and closes the transport. */
  close(reason: Error = connectionClosed()): Promise<void> {
    if (this.#closing) return this.#closing;
    let finishCleanUp!: () => void;
    const cleanedUp = new Promise<void>((resolve) => {
      finishCleanUp = resolve;
    });
    this.#closing = cleanedUp.then(() => this.#transport.close());
    this.#cleanUp(reason);
    finishCleanUp();
    return this.#closing;
  }

  #cleanUp(reason: Error): void {
    const { onclose } = this;
    const transport = this.#transport;
    this.onmessage = this.onerror = this.onclose = undefined;
    transport.onmessage = transport.onerror = transport.onclose = undefined;
    try {
      runAll([
        () => onclose?.(),
        () => this.#outgoing.close(reason),
        () => this.#receiver.close(),
        () => this.#sender.close(reason),
        () => this.#incoming.close(reason),
      ]);
    } catch {
      // The engine's own close handler failed. The connection is closed all the same.
    }
  }

  #fail(error: Error): void {
    if (this.#closing) return;
    this.#hooks.onFatal(error);
    this.close(error).catch(() => undefined);
  }

  /** Sends a request through the engine and returns the validated result. */
  request(
    engine: ProtocolEngine,
    method: string,
    params?: unknown,
    options?: RequestOptions,
    settings: RequestSettings = {},
  ): Promise<unknown> {
    return this.#outgoing.request(engine, method, params, options, settings);
  }

  /** Aborts the outgoing requests of a method. */
  invalidateRequests(method: string, reason: Error): void {
    this.#outgoing.invalidate(method, reason);
  }

  /** Reserves what a notification needs, so that sending it later cannot fail for lack of resources. */
  prepareNotification(
    engine: ProtocolEngine,
    method: string,
    params?: JsonObject,
    settings: NotificationSettings = {},
  ): PreparedNotification {
    return this.#sender.prepareNotification(engine, method, params, settings);
  }

  async notify(
    engine: ProtocolEngine,
    method: string,
    params?: JsonObject,
    settings: NotificationSettings = {},
  ): Promise<void> {
    let prepared: PreparedNotification;
    try {
      prepared = this.prepareNotification(engine, method, params, settings);
    } catch (error) {
      if (settings.fatalOnFailure) this.#fail(error as Error);
      throw error;
    }
    await prepared.send();
  }

  /** Runs the handler of an incoming request. The owner calls it from the handler that the engine calls. */
  executeIncoming(
    id: RequestId,
    method: string,
    params: unknown,
    options: { signal: AbortSignal },
    handler: IncomingHandler,
    codec?: MethodCodec,
  ): Promise<unknown> {
    return this.#incoming.execute(id, method, params, options, handler, codec);
  }

  /** Returns the signal for the handler of an incoming request, which also follows the engine's signal. */
  signalForIncoming(id: RequestId, engineSignal: AbortSignal): AbortSignal {
    return this.#incoming.signalFor(id, engineSignal);
  }

  /** Throws if a result may not be sent as the answer of the request that the signal belongs to. */
  assertIncomingResult(signal: AbortSignal, result: unknown): void {
    this.#incoming.assertResult(signal, result);
  }

  /** Counts a value against the budget for as long as the incoming request lives. */
  holdIncoming(idOrSignal: RequestId | AbortSignal, value: unknown, control = false): void {
    this.#incoming.hold(idOrSignal, value, control);
  }

  /** Aborts the incoming executions of an extension method that is being removed. */
  abortIncomingExtension(method: string, reason: Error): void {
    this.#incoming.cancelMethod(method, reason);
  }

  reserveMessage<Value>(value: Value, control = false, copy = true): MessageLease<Value> {
    return this.#budget.reserve(value, { control, copy });
  }

  reserveOfficialMessage(
    message: JSONRPCMessage,
    control: boolean,
    limit?: number,
  ): MessageLease<JsonRpcMessage> {
    return this.#budget.reserveOutgoing(message, control, limit);
  }
}
