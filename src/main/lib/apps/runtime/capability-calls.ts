import type { CapabilityRequest, Reply } from '#platform/app-runtime/protocol.ts';
import {
  AgentCapabilityError,
  hidePaths,
  serializeAppRuntimeError,
  type SerializedAppRuntimeError,
  toHostRuntimeError,
} from '#shared/apps/errors.ts';
import type { AppRuntimeOptions } from './app-runtime.ts';

interface ActiveCall {
  readonly controller: AbortController;
  readonly timer: NodeJS.Timeout;
}

/** The calls of application code to the capabilities of this program. */
export class CapabilityCalls {
  readonly #calls = new Map<string, ActiveCall>();

  /** Answers a call of application code. A late result, or a request that is already being answered, is dropped. */
  async answer(
    request: CapabilityRequest,
    handler: AppRuntimeOptions['capabilityHandler'],
  ): Promise<Reply | undefined> {
    const { id, runtimeId, deadlineAt, capability, operation, payload, ...facts } = request;
    const key = `${runtimeId}\n${id}`;
    if (this.#calls.has(key)) return undefined;
    const remainingMs = deadlineAt - Date.now();
    if (remainingMs <= 0) {
      return refuse(
        'INVOCATION_TIMEOUT',
        'Host capability deadline elapsed before controller dispatch',
      );
    }
    if (!handler) {
      const message = `Runtime ${runtimeId} does not provide a capability handler`;
      return refuse('TARGET_NOT_FOUND', message);
    }
    const controller = new AbortController();
    return new Promise((resolve) => {
      const settle = (reply: Reply): void => {
        if (!this.#calls.delete(key)) return;
        clearTimeout(timer);
        resolve(reply);
      };
      const timer = setTimeout(() => {
        settle(refuse('INVOCATION_TIMEOUT', 'Host capability deadline elapsed in the controller'));
        controller.abort('deadline-exceeded');
      }, remainingMs);
      this.#calls.set(key, { controller, timer });
      const { identity, runtimeEntity, trustedContext, trackingIdentityProof, traceId } = facts;
      const context = {
        identity: Object.freeze({ ...identity }),
        ...(runtimeEntity && { runtimeEntity: Object.freeze({ ...runtimeEntity }) }),
        ...(trustedContext && { trustedContext: { ...trustedContext } }),
        ...(trackingIdentityProof !== undefined && { trackingIdentityProof }),
        requestId: id,
        traceId,
        deadlineAt,
        signal: controller.signal,
      };
      const call = async (): Promise<unknown> =>
        handler({ capability, operation, payload }, context);
      call().then(
        (value: unknown) => settle({ ok: true, value: value ?? null }),
        (error: unknown) => settle({ ok: false, error: describeCapabilityFailure(error) }),
      );
    });
  }

  abortAll(reason: string): void {
    for (const { controller, timer } of this.#calls.values()) {
      clearTimeout(timer);
      controller.abort(reason);
    }
    this.#calls.clear();
  }
}

function describeCapabilityFailure(error: unknown): SerializedAppRuntimeError {
  const isCapabilityError = error instanceof AgentCapabilityError;
  return serializeAppRuntimeError(isCapabilityError ? toHostRuntimeError(error) : hidePaths(error));
}

function refuse(code: 'INVOCATION_TIMEOUT' | 'TARGET_NOT_FOUND', message: string): Reply {
  return { ok: false, error: { code, message, retryable: code === 'INVOCATION_TIMEOUT' } };
}
