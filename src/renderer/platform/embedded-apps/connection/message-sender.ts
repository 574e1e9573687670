import type { JSONRPCMessage, RequestId } from '@modelcontextprotocol/client';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import {
  appError,
  connectionClosed,
  requestCancelled,
  transportError,
} from '#shared/embedded-apps/errors.ts';
import type { JsonObject, JsonRpcMessage } from '#shared/embedded-apps/json-rpc.ts';
import { ANNOTATION_CHANGE_V2_METHOD } from '#shared/embedded-apps/protocol.ts';
import { isRecord } from '#shared/json.ts';
import { callAt } from '../call-at.ts';
import type { AppTransport } from '../transports/app-transport.ts';
import { type ConnectionContext, smallestMessageLimit } from './connection-context.ts';
import type { IncomingRequest, IncomingRequests } from './incoming-requests.ts';
import type { MessageLease } from './message-budget.ts';
import type { OutgoingOperation } from './outgoing-operation.ts';
import type { NotificationSettings, PreparedNotification, ProtocolEngine } from './types.ts';

const acceptanceTimeoutMs = 60_000;
const controlMethods = ['notifications/cancelled', 'ui/initialize', 'ui/notifications/initialized'];

/** The request or notification whose message the engine is about to write. */
interface CurrentCall {
  operation?: OutgoingOperation;
  prepared?: { settings: NotificationSettings; release: Dispose };
}

interface Delivery {
  message: JsonRpcMessage;
  operation?: OutgoingOperation;
  incoming?: IncomingRequest;
  settings: NotificationSettings;
  release: Dispose;
}

/** Writes the engine's messages to the transport within the connection's limits. */
export class MessageSender {
  readonly #context: ConnectionContext;
  readonly #incoming: IncomingRequests;
  readonly #transport: AppTransport;
  readonly #preparations = new Set<Dispose>();
  /** Fail the sends that the transport has not accepted. */
  readonly #pending = new Set<(reason: Error) => void>();
  /** The last queued annotation change of each source, as a promise that resolves when it was sent or failed. */
  readonly #annotationTails = new Map<string, Promise<void>>();
  #current: CurrentCall = {};

  constructor(context: ConnectionContext, incoming: IncomingRequests, transport: AppTransport) {
    this.#context = context;
    this.#incoming = incoming;
    this.#transport = transport;
  }

  /** Calls the engine. The message that it writes within the call is charged to `current`. */
  during<Result>(current: CurrentCall, call: () => Result): Result {
    const previous = this.#current;
    this.#current = current;
    try {
      return call();
    } finally {
      this.#current = previous;
    }
  }

  prepareNotification(
    engine: ProtocolEngine,
    method: string,
    params: JsonObject | undefined,
    settings: NotificationSettings,
  ): PreparedNotification {
    if (!this.#context.isOpen()) throw connectionClosed();
    const { budget } = this.#context;
    const { control = false } = settings;
    const message = { jsonrpc: '2.0', method, ...(params !== undefined && { params }) };
    const lease = budget.reserve(message, { control });
    let releaseSlot: Dispose;
    try {
      releaseSlot = budget.takeSendSlot(control);
    } catch (error) {
      lease.release();
      throw error;
    }
    const release = (): void => {
      if (!this.#preparations.delete(release)) return;
      releaseSlot();
      lease.release();
    };
    this.#preparations.add(release);
    const send = async (): Promise<void> => {
      if (!this.#preparations.has(release)) {
        throw appError('ConnectionClosedError', 'Send record is no longer available');
      }
      try {
        const { method: name, params: input } = lease.value;
        const notification = { method: name, ...(input && { params: input }) };
        const prepared = { settings, release };
        await this.during({ prepared }, () => engine.notification(notification));
      } finally {
        release();
      }
    };
    return { send, release };
  }

  /** Completes when the transport has accepted the message. */
  async send(message: JSONRPCMessage): Promise<void> {
    const { hooks, budget } = this.#context;
    if (!this.#context.isOpen()) throw connectionClosed();
    let outgoing = hooks.prepareOutgoing?.(message) ?? message;
    const isResponse = !('method' in outgoing);
    const incoming = isResponse
      ? this.#incoming.find((outgoing as { id?: RequestId }).id)
      : undefined;
    if (incoming?.wireError && 'error' in outgoing) {
      outgoing = { jsonrpc: '2.0', id: incoming.id, error: incoming.wireError };
    }
    const { operation, prepared } = this.#takeCurrent(outgoing);
    const settings = prepared?.settings ?? {};
    const method = 'method' in outgoing ? outgoing.method : incoming?.method;
    const isControl =
      isResponse ||
      controlMethods.includes(method ?? '') ||
      operation?.isAgentEventStop === true ||
      settings.control === true;
    prepared?.release();
    incoming?.releaseSendSlot?.();

    let releaseSlot: Dispose | undefined;
    let lease: MessageLease<JsonRpcMessage>;
    try {
      releaseSlot = budget.takeSendSlot(isControl);
      const limit = smallestMessageLimit(this.#context, method);
      lease = budget.reserveOutgoing(outgoing, isControl, limit);
    } catch (error) {
      releaseSlot?.();
      if (incoming) {
        incoming.isDone = true;
        this.#incoming.free(incoming);
      }
      if (isControl || settings.fatalOnFailure) this.#context.fail(error);
      throw error;
    }
    const release = (): void => {
      releaseSlot();
      lease.release();
    };
    await this.#deliver({ message: lease.value, operation, incoming, settings, release });
  }

  #takeCurrent(message: JSONRPCMessage): CurrentCall {
    const { operation, prepared } = this.#current;
    const isRequest = 'method' in message && 'id' in message;
    this.#current = isRequest ? {} : { operation };
    return { operation: isRequest ? operation : undefined, prepared };
  }

  #deliver(delivery: Delivery): Promise<void> {
    const { message, operation, incoming, settings } = delivery;
    if (incoming) {
      incoming.sending += 1;
      incoming.isDone = true;
      incoming.isAgentEventStop = false;
    }
    operation?.beginSend();
    return new Promise((resolve, reject) => {
      let isFinished = false;
      const finish = (error?: Error): void => {
        if (isFinished) return;
        isFinished = true;
        cancelTimer();
        this.#pending.delete(finish);
        delivery.release();
        leaveQueue?.();
        if (incoming) {
          incoming.sending -= 1;
          this.#incoming.free(incoming);
        }
        operation?.endSend();
        if (error) reject(error);
        else resolve();
      };
      const cancelTimer = callAt(performance.now() + acceptanceTimeoutMs, () => {
        const error = appError('TransportError', 'Transport send acceptance timed out');
        finish(error);
        if (settings.closeOnTimeout === false) {
          operation?.abort(error);
          this.#context.report(error);
        } else {
          operation?.fail(error);
          this.#context.fail(error);
        }
      });
      const transmit = async (): Promise<void> => {
        if (isFinished) return;
        if (!this.#context.isOpen()) {
          finish(requestCancelled());
          return;
        }
        try {
          await this.#transport.send(message as JSONRPCMessage);
          finish();
        } catch (cause) {
          if (!isFinished) this.#failSend(cause, delivery, finish);
        }
      };
      this.#pending.add(finish);
      const { previous, leave: leaveQueue } = this.#joinQueue(message);
      if (previous) void previous.then(transmit);
      else void transmit();
    });
  }

  #failSend(cause: unknown, delivery: Delivery, finish: (error: Error) => void): void {
    const { operation, settings } = delivery;
    const error = transportError('Transport send failed', cause);
    finish(error);
    if (error.fatal || settings.fatalOnFailure || settings.fatalOnSendFailure) {
      operation?.fail(error);
      this.#context.fail(error);
    } else {
      this.#context.report(error);
    }
  }

  /** Annotation changes of one source reach the transport one after another. Returns the send to wait for, if any. */
  #joinQueue(message: JsonRpcMessage): { previous?: Promise<void>; leave?: Dispose } {
    const key = annotationSourceKey(message);
    if (key === undefined) return {};
    const previous = this.#annotationTails.get(key);
    let markSent!: Dispose;
    const sent = new Promise<void>((resolve) => {
      markSent = resolve;
    });
    this.#annotationTails.set(key, sent);
    const leave = (): void => {
      markSent();
      if (this.#annotationTails.get(key) === sent) this.#annotationTails.delete(key);
    };
    return { ...(previous && { previous }), leave };
  }

  /** Fails the sends in flight and forgets the prepared notifications. */
  close(reason: Error): void {
    disposeAll(this.#preparations);
    for (const finish of this.#pending) finish(reason);
  }
}

function annotationSourceKey(message: JsonRpcMessage): string | undefined {
  if (!('method' in message) || message.method !== ANNOTATION_CHANGE_V2_METHOD) return undefined;
  const binding = message.params?.sourceBinding;
  return isRecord(binding) ? JSON.stringify([binding.sourceId, binding.generation]) : undefined;
}
