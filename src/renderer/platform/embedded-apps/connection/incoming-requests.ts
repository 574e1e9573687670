import { ProtocolError } from '@modelcontextprotocol/client';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import {
  type AbortControls,
  createAbortController,
} from '#shared/embedded-apps/abort-controller.ts';
import {
  appError,
  isAppError,
  requestCancelled,
  RPC_INTERNAL_ERROR,
  RPC_INVALID_PARAMS,
  RPC_SERVER_ERROR,
  RpcError,
} from '#shared/embedded-apps/errors.ts';
import { measureJson } from '#shared/embedded-apps/json-data.ts';
import type { JsonRpcErrorObject, RequestId } from '#shared/embedded-apps/json-rpc.ts';
import { type ConnectionContext, smallestMessageLimit } from './connection-context.ts';
import { HeldValues, type MessageLease } from './message-budget.ts';
import { checkRequestParams, checkRequestResult } from './method-schemas.ts';
import type { CheckedValue, MethodCodec } from './types.ts';
import { internalWireError, serverWireError } from './wire-errors.ts';

/** A request of the other end, from its arrival until the transport has accepted its answer. */
export interface IncomingRequest {
  readonly id: RequestId;
  readonly method: string;
  /** Control requests and refused ones do not count against the request limit. */
  readonly isControl: boolean;
  isAgentEventStop: boolean;
  hasStarted: boolean;
  /** Answered, abandoned, or cancelled before it started. */
  isDone: boolean;
  /** Sends of the answer that the transport has not accepted. */
  sending: number;
  readonly held: HeldValues;
  readonly controller: AbortControls;
  /** The error to answer with instead of running the handler. */
  readonly rejection?: Error;
  /** The exact error to answer with. */
  wireError?: JsonRpcErrorObject;
  /** Gives back the send slot that is kept for the answer. */
  releaseSendSlot?: Dispose;
  /** The engine's own signal, whose abort is forwarded to the controller. */
  engineSignal?: AbortSignal;
  unlinkEngineSignal?: Dispose;
  readonly cleanUp: Dispose[];
}

export type IncomingHandler = (params: unknown, options: { signal: AbortSignal }) => unknown;

type NewRequest = Pick<
  IncomingRequest,
  'id' | 'method' | 'isControl' | 'isAgentEventStop' | 'rejection'
>;

/** Runs the requests of the other end and keeps what they hold within the connection's limits. */
export class IncomingRequests {
  readonly #context: ConnectionContext;
  readonly #requests = new Map<RequestId, IncomingRequest>();
  readonly #bySignal = new Map<AbortSignal, IncomingRequest>();
  #ordinaryCount = 0;
  #agentEventStop: IncomingRequest | undefined;

  constructor(context: ConnectionContext) {
    this.#context = context;
  }

  /** The number of requests that count against the request limit. */
  get ordinaryCount(): number {
    return this.#ordinaryCount;
  }

  get hasAgentEventStop(): boolean {
    return this.#agentEventStop?.isAgentEventStop === true;
  }

  find(id: unknown): IncomingRequest | undefined {
    return this.#requests.get(id as RequestId);
  }

  add(request: NewRequest, lease: MessageLease): IncomingRequest {
    const added: IncomingRequest = {
      ...request,
      hasStarted: false,
      isDone: false,
      sending: 0,
      held: new HeldValues(this.#context.budget),
      controller: createAbortController(),
      cleanUp: [],
    };
    added.held.adopt(lease);
    this.#requests.set(added.id, added);
    if (!added.isControl) this.#ordinaryCount += 1;
    if (added.isAgentEventStop) this.#agentEventStop = added;
    return added;
  }

  /** Forgets a request that is done and whose answer is no longer being sent. */
  free(request: IncomingRequest): void {
    if (!request.isDone || request.sending > 0 || this.find(request.id) !== request) return;
    this.#requests.delete(request.id);
    if (!request.isControl) this.#ordinaryCount -= 1;
    if (this.#agentEventStop === request) this.#agentEventStop = undefined;
    request.unlinkEngineSignal?.();
    request.releaseSendSlot?.();
    request.held.release();
    disposeAll(request.cleanUp.splice(0));
  }

  /** Aborts a request's handler. A handler that has not started never runs. */
  cancel(request: IncomingRequest, reason: Error): void {
    request.controller.abort(reason);
    if (!request.hasStarted) request.isDone = true;
    this.free(request);
  }

  cancelMethod(method: string, reason: Error): void {
    for (const request of this.#requests.values()) {
      if (request.method === method) this.cancel(request, reason);
    }
  }

  /** Aborts every handler and gives back all memory, even if a handler never ends. */
  close(reason: Error): void {
    for (const request of this.#requests.values()) {
      request.controller.abort(reason);
      request.isDone = true;
      this.free(request);
    }
  }

  /** Returns the signal for a request's handler, which also follows the engine's signal. */
  signalFor(id: RequestId, engineSignal: AbortSignal): AbortSignal {
    const request = this.find(id);
    if (!request) throw executionGone();
    const { controller } = request;
    if (request.engineSignal !== engineSignal) {
      request.unlinkEngineSignal?.();
      request.engineSignal = engineSignal;
      const forward = (): void => controller.abort(engineSignal.reason);
      engineSignal.addEventListener('abort', forward, { once: true });
      request.unlinkEngineSignal = () => engineSignal.removeEventListener('abort', forward);
      if (engineSignal.aborted) forward();
    }
    return controller.signal;
  }

  hold(idOrSignal: RequestId | AbortSignal, value: unknown, control = false): void {
    const request =
      typeof idOrSignal === 'object' ? this.#bySignal.get(idOrSignal) : this.find(idOrSignal);
    if (!request) throw executionGone();
    request.held.hold(value, control);
  }

  /** Validates a request, runs its handler and validates the result. Throws what the engine must answer with. */
  async execute(
    id: RequestId,
    method: string,
    params: unknown,
    { signal }: { signal: AbortSignal },
    handler: IncomingHandler,
    codec?: MethodCodec,
  ): Promise<unknown> {
    const request = this.find(id);
    if (!request) throw serverWireError('Incoming execution is no longer available');
    this.#begin(request, signal);
    const { held } = request;
    const current = async (step: CheckedValue | Promise<CheckedValue>): Promise<CheckedValue> => {
      const checked = await step;
      this.#assertCurrent(signal);
      return checked;
    };
    try {
      if (request.rejection) throw request.rejection;
      this.#assertCurrent(signal);
      held.hold(params);
      const input = await current(codec?.params(params) ?? checkRequestParams(method, params));
      if (!input.valid) throw new RpcError(RPC_INVALID_PARAMS, 'Invalid request parameters');
      held.hold(input.value);
      const result = await handler(input.value, { signal });
      this.assertResult(signal, result);
      held.hold(result, true);
      const output = await current(codec?.result(result) ?? checkRequestResult(method, result));
      if (!output.valid) throw new RpcError(RPC_INTERNAL_ERROR, 'Internal error');
      held.hold(output.value, true);
      return output.value;
    } catch (error) {
      if (isAppError(error, 'ResourceLimitError')) this.#context.fail(error);
      throw this.#toWireError(error, request);
    } finally {
      request.isDone = true;
      // Otherwise the request is freed when its answer has been sent.
      if (!this.#context.isOpen() || signal.aborted) this.free(request);
    }
  }

  #begin(request: IncomingRequest, signal: AbortSignal): void {
    request.hasStarted = true;
    this.#bySignal.set(signal, request);
    const free = (): void => this.free(request);
    signal.addEventListener('abort', free, { once: true });
    request.cleanUp.push(() => {
      signal.removeEventListener('abort', free);
      this.#bySignal.delete(signal);
    });
  }

  /** Throws if a result may not be sent: its request is over, or the answer would be too large. */
  assertResult(signal: AbortSignal, result: unknown): void {
    this.#assertCurrent(signal);
    const request = this.#bySignal.get(signal);
    if (!request) throw requestCancelled();
    const limit = smallestMessageLimit(this.#context, request.method);
    const bytes = measureJson({ jsonrpc: '2.0', id: request.id, result }, limit);
    if (bytes !== undefined && bytes <= limit) return;
    if (bytes !== undefined && request.method === 'tools/list') {
      throw new RpcError(RPC_SERVER_ERROR, 'Tool directory exceeds the byte limit');
    }
    throw new RpcError(RPC_INTERNAL_ERROR, 'Internal error');
  }

  #assertCurrent(signal: AbortSignal): void {
    if (!this.#context.isOpen() || signal.aborted) throw requestCancelled();
  }

  /** Only errors that are meant for the other end keep their content. */
  #toWireError(error: unknown, request: IncomingRequest): Error {
    if (ProtocolError.isInstance(error)) return error;
    if (!(error instanceof RpcError)) return internalWireError();
    const { code, message, data } = error;
    try {
      const content = { code, message, ...(data !== undefined && { data }) };
      const lease = this.#context.budget.reserve(content, { control: true });
      request.wireError = lease.value;
      request.held.adopt(lease);
      return error;
    } catch (failure) {
      if (isAppError(failure, 'ResourceLimitError')) this.#context.fail(failure);
      return internalWireError();
    }
  }
}

const executionGone = (): Error =>
  appError('ConnectionStateError', 'Incoming execution is no longer available');
