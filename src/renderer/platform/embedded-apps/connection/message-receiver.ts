import { isJSONRPCResultResponse, type JSONRPCMessage } from '@modelcontextprotocol/client';
import { isAgentEventStop } from '#shared/embedded-apps/agent-event-records.ts';
import { appError, isAppError, resourcesExhausted } from '#shared/embedded-apps/errors.ts';
import {
  isJsonRpcEnvelope,
  isRequestId,
  type JsonRpcMessage,
  type JsonRpcNotification,
  type JsonRpcRequest,
} from '#shared/embedded-apps/json-rpc.ts';
import { AGENT_EVENT_DEMAND_METHOD } from '#shared/embedded-apps/protocol.ts';
import { isRecord } from '#shared/json.ts';
import type { ConnectionContext } from './connection-context.ts';
import type { IncomingRequest, IncomingRequests } from './incoming-requests.ts';
import type { MessageLease } from './message-budget.ts';
import { ReceivedErrors, serverWireError } from './wire-errors.ts';

type Response = Exclude<JsonRpcMessage, JsonRpcRequest | JsonRpcNotification>;

/** Checks and reserves every incoming message before the engine sees it. */
export class MessageReceiver {
  readonly #context: ConnectionContext;
  readonly #incoming: IncomingRequests;
  readonly #deliver: (message: JSONRPCMessage) => void;
  readonly #receivedErrors = new ReceivedErrors();
  #deliveringResponses = 0;
  #receivedResult: unknown;

  constructor(
    context: ConnectionContext,
    incoming: IncomingRequests,
    deliver: (message: JSONRPCMessage) => void,
  ) {
    this.#context = context;
    this.#incoming = incoming;
    this.#deliver = deliver;
  }

  get isDeliveringResponse(): boolean {
    return this.#deliveringResponses > 0;
  }

  get receivedResult(): unknown {
    return this.#receivedResult;
  }

  /** Handles a message of the transport. Never throws: a message that breaks the protocol closes the connection. */
  receive(message: unknown): void {
    if (!this.#context.isOpen()) return;
    try {
      if (!isJsonRpcEnvelope(message)) throw invalidEnvelope();
      if ('id' in message && message.id !== undefined && !isRequestId(message.id)) {
        throw appError('ProtocolError', 'Invalid request ID');
      }
      if (!('method' in message)) {
        // The requests of this side have numbers as ids.
        if (typeof message.id === 'number') this.#receiveOther(message);
      } else if (isRequest(message)) this.#receiveRequest(message);
      else this.#receiveOther(message);
    } catch (error) {
      const failure =
        error instanceof Error ? error : appError('ProtocolError', 'Message processing failed');
      this.#context.fail(failure);
    }
  }

  close(): void {
    this.#receivedErrors.releaseAll();
  }

  #receiveRequest(message: JsonRpcRequest): void {
    const { hooks, budget } = this.#context;
    if (this.#incoming.find(message.id)) {
      throw appError('ProtocolError', 'Duplicate active request ID');
    }
    const isStop =
      message.method === AGENT_EVENT_DEMAND_METHOD &&
      !this.#incoming.hasAgentEventStop &&
      hooks.acceptsAgentEventStop?.() === true &&
      isAgentEventStop(message.params);
    const isControl = isStop || message.method === 'ui/initialize';
    const isEarly = !isControl && hooks.rejectBeforeReady?.(message) === true;
    const { lease, rejection } = this.#reserveRequest(message, isControl, isEarly);
    const copy = lease.value;
    let request: IncomingRequest | undefined;
    try {
      if (hooks.beforeReceive?.(copy) === false) {
        lease.release();
        return;
      }
      request = this.#incoming.add(
        {
          id: copy.id,
          method: copy.method,
          isControl: isControl || isEarly || rejection !== undefined,
          isAgentEventStop: isStop,
          ...(rejection && { rejection }),
        },
        lease,
      );
      if (isEarly || rejection) request.releaseSendSlot = budget.takeSendSlot(true);
      else request.cleanUp.push(hooks.capture?.(copy) ?? (() => undefined));
      this.#deliver(copy);
      hooks.afterReceive?.(copy);
    } catch (error) {
      if (!request) lease.release();
      else if (!request.hasStarted) {
        request.isDone = true;
        this.#incoming.free(request);
      }
      throw error;
    }
  }

  /** An ordinary request that exceeds the limits gets an error as its answer and does not close the connection. */
  #reserveRequest(
    message: JsonRpcRequest,
    isControl: boolean,
    isEarly: boolean,
  ): { lease: MessageLease<JsonRpcRequest>; rejection?: Error } {
    const { budget, limits } = this.#context;
    const { id, method } = message;
    const stripped: JsonRpcRequest = { jsonrpc: '2.0', id, method, params: {} };
    try {
      this.#measure(message);
      const hasRoom =
        isControl ||
        (isEarly
          ? budget.hasFreeSendSlot(true)
          : this.#incoming.ordinaryCount < limits.maxIncomingRequests);
      if (!hasRoom) throw resourcesExhausted();
      const lease = budget.reserve(isEarly ? stripped : message, { control: isControl || isEarly });
      return { lease };
    } catch (error) {
      const canAnswer = !isControl && budget.hasFreeSendSlot(true);
      if (!canAnswer || !isAppError(error, 'ResourceLimitError')) throw error;
      const rejection = serverWireError('SDK communication resources exhausted');
      return { lease: budget.reserve(stripped, { control: true }), rejection };
    }
  }

  #receiveOther(message: JsonRpcNotification | Response): void {
    const { hooks, budget } = this.#context;
    const isNotification = 'method' in message;
    this.#measure(message);
    if (isNotification && hooks.filterNotification?.(message) === false) return;
    const lease = budget.reserve(message, { control: true });
    try {
      const copy = lease.value;
      if (hooks.beforeReceive?.(copy) === false) return;
      if ('method' in copy) {
        if (copy.method === 'notifications/cancelled') this.#cancelIncoming(copy.params);
        this.#deliver(copy as JSONRPCMessage);
      } else this.#deliverResponse(copy, lease);
      hooks.afterReceive?.(copy);
    } finally {
      lease.release();
    }
  }

  #measure(message: JsonRpcMessage): void {
    try {
      this.#context.budget.measure(message);
    } catch (error) {
      throw isAppError(error, 'ResourceLimitError') ? error : invalidEnvelope();
    }
  }

  #cancelIncoming(params: JsonRpcNotification['params']): void {
    const { requestId, reason } = params ?? {};
    if (!isRequestId(requestId) || (reason !== undefined && typeof reason !== 'string')) return;
    const request = this.#incoming.find(requestId);
    if (request) this.#incoming.cancel(request, appError('AbortError', 'Remote request cancelled'));
  }

  #deliverResponse(response: Response, lease: MessageLease): void {
    const previous = this.#receivedResult;
    this.#deliveringResponses += 1;
    try {
      if ('error' in response) {
        const data = this.#receivedErrors.hide(response.error, lease);
        this.#deliver({ ...response, error: { ...response.error, data } });
      } else {
        this.#receivedResult = response.result;
        this.#deliver(toEngineResponse(response));
      }
    } finally {
      this.#deliveringResponses -= 1;
      this.#receivedResult = previous;
    }
  }
}

function isRequest(message: JsonRpcRequest | JsonRpcNotification): message is JsonRpcRequest {
  return 'id' in message && message.id !== undefined;
}

const invalidEnvelope = (): Error => appError('ProtocolError', 'Invalid JSON-RPC envelope');

/** Returns the response in the only form that the engine accepts: an object with valid metadata. */
function toEngineResponse({ id, result }: Extract<Response, { result: unknown }>): JSONRPCMessage {
  const response = { jsonrpc: '2.0' as const, id, result: isRecord(result) ? result : {} };
  if (isJSONRPCResultResponse(response)) return response;
  const { _meta, ...rest } = response.result;
  return { ...response, result: rest };
}
