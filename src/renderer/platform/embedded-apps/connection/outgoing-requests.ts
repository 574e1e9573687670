import type { StandardSchemaV1 } from '@modelcontextprotocol/client';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { createAbortController } from '#shared/embedded-apps/abort-controller.ts';
import { isAgentEventStop } from '#shared/embedded-apps/agent-event-records.ts';
import {
  appError,
  connectionClosed,
  requestCancelled,
  resourcesExhausted,
  RPC_INVALID_PARAMS,
  RpcError,
} from '#shared/embedded-apps/errors.ts';
import type { JsonObject } from '#shared/embedded-apps/json-rpc.ts';
import { parseRequestOptions, type RequestOptions } from '#shared/embedded-apps/options.ts';
import { AGENT_EVENT_DEMAND_METHOD } from '#shared/embedded-apps/protocol.ts';
import { callAt } from '../call-at.ts';
import type { ConnectionContext } from './connection-context.ts';
import { HeldValues } from './message-budget.ts';
import type { MessageSender } from './message-sender.ts';
import { checkRequestParams, checkRequestResult } from './method-schemas.ts';
import { OutgoingOperation } from './outgoing-operation.ts';
import type { MethodCodec, ProtocolEngine, RequestSettings } from './types.ts';
import { toRequestError } from './wire-errors.ts';

interface Dependencies {
  context: ConnectionContext;
  sender: MessageSender;
  /** Returns the result that is being delivered, as it was received. */
  getReceivedResult: () => unknown;
}

interface Call {
  readonly operation: OutgoingOperation;
  readonly signal: AbortSignal;
  readonly deadline: number;
  /** Fails the request if the connection has closed or its deadline has passed. Throws once it is settled. */
  assertActive: () => void;
}

/** Sends requests to the other end and bounds their number, their time and what they keep in memory. */
export class OutgoingRequests {
  readonly #dependencies: Dependencies;
  readonly #operations = new Set<OutgoingOperation>();

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies;
  }

  async request(
    engine: ProtocolEngine,
    method: string,
    params: unknown,
    options: RequestOptions | undefined,
    settings: RequestSettings,
  ): Promise<unknown> {
    const { context } = this.#dependencies;
    const { timeout, signal } = parseRequestOptions(options);
    if (!context.isOpen()) throw connectionClosed();
    if (signal?.aborted) throw requestCancelled();
    const isStop =
      settings.control === true &&
      method === AGENT_EVENT_DEMAND_METHOD &&
      isAgentEventStop(params) &&
      this.#count((operation) => operation.isAgentEventStop) === 0;
    const ordinary = this.#count((operation) => !operation.isAgentEventStop);
    if (!isStop && ordinary >= context.limits.maxOutgoingRequests) throw resourcesExhausted();

    return new Promise((resolve, reject) => {
      const deadline = performance.now() + timeout;
      const controller = createAbortController();
      const cleanUp: Dispose[] = [];
      let settledWith: { error?: unknown } | undefined;
      const settle = (outcome: { error?: unknown }, finish: () => void): void => {
        if (settledWith) return;
        settledWith = outcome;
        disposeAll(cleanUp);
        finish();
      };
      const fail = (error: unknown): void => settle({ error }, () => reject(error as Error));
      const abort = (error: Error): void => {
        fail(error);
        controller.abort(error.message);
      };
      const operation = new OutgoingOperation(method, isStop, new HeldValues(context.budget), {
        fail,
        abort,
        onDone: () => this.#operations.delete(operation),
      });
      this.#operations.add(operation);
      cleanUp.push(callAt(deadline, () => abort(timedOut())));
      const assertActive = (): void => {
        if (!context.isOpen()) abort(connectionClosed());
        else if (performance.now() >= deadline) abort(timedOut());
        if (settledWith) throw settledWith.error ?? requestCancelled();
      };
      try {
        if (signal) cleanUp.push(followSignal(signal, () => abort(requestCancelled())));
      } catch (error) {
        fail(error);
      }
      const call: Call = { operation, signal: controller.signal, deadline, assertActive };
      this.#perform(engine, params, settings, call)
        .then((result) => settle({}, () => resolve(result)), fail)
        .finally(() => operation.finish());
    });
  }

  /** Aborts every request of a method. */
  invalidate(method: string, reason: Error): void {
    for (const operation of this.#operations) {
      if (operation.method === method) operation.abort(reason);
    }
  }

  close(reason: Error): void {
    for (const operation of this.#operations) operation.abort(reason);
  }

  #count(matches: (operation: OutgoingOperation) => boolean): number {
    return [...this.#operations].filter(matches).length;
  }

  async #perform(
    engine: ProtocolEngine,
    params: unknown,
    { control = false, codec }: RequestSettings,
    call: Call,
  ): Promise<unknown> {
    const { context, sender } = this.#dependencies;
    const { operation, signal, deadline, assertActive } = call;
    const { held, method } = operation;
    assertActive();
    let input = params;
    if (params !== undefined) {
      const lease = context.budget.reserve(params, { control });
      input = lease.value;
      held.adopt(lease);
    }
    const checked = codec
      ? await operation.validating(() => Promise.resolve().then(() => codec.params(input)))
      : checkRequestParams(method, input);
    assertActive();
    if (!checked.valid) throw new RpcError(RPC_INVALID_PARAMS, 'Invalid request parameters');
    held.hold(checked.value, control);
    const request = {
      method,
      ...(checked.value !== undefined && { params: checked.value as JsonObject }),
    };
    const timeout = Math.max(1, Math.ceil(deadline - performance.now()));
    try {
      const result = await sender.during({ operation }, () =>
        engine.request(request, this.#resultSchema(call, codec), { signal, timeout }),
      );
      assertActive();
      return result;
    } catch (error) {
      assertActive();
      throw toRequestError(error);
    }
  }

  /**
   * The engine passes on a reduced copy of the result, so the schema validates the one that was received. The
   * engine calls it while it delivers the response.
   */
  #resultSchema({ operation, assertActive }: Call, codec?: MethodCodec): StandardSchemaV1 {
    const validate = async (): Promise<{ value: unknown }> => {
      const received = this.#dependencies.getReceivedResult();
      operation.held.hold(received, true);
      const checked = codec
        ? await codec.result(received)
        : checkRequestResult(operation.method, received);
      assertActive();
      if (!checked.valid) throw appError('ResponseValidationError', 'Invalid method result');
      operation.held.hold(checked.value, true);
      return { value: checked.value };
    };
    return {
      '~standard': {
        version: 1,
        vendor: 'nuvikwork',
        validate: () => operation.validating(validate),
      },
    };
  }
}

const timedOut = (): Error => appError('TimeoutError', 'Request timed out');

function followSignal(signal: AbortSignal, onAbort: () => void): Dispose {
  try {
    signal.addEventListener('abort', onAbort, { once: true });
    return () => signal.removeEventListener('abort', onAbort);
  } catch (cause) {
    throw appError('ConfigurationError', 'Unable to subscribe to the abort signal', { cause });
  }
}
