import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  getChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

type Work<Result> = (controller: AbortController, scope: LocalIdentityScope) => Promise<Result>;

/** Tracks the hidden model calls, so that none outlives its identity or the application. */
export class AuxiliaryWork {
  readonly #running = new Map<AbortController, Promise<unknown>>();
  #shutdownFailure: { error: unknown } | undefined;

  async run<Result>(work: Work<Result>): Promise<Result> {
    const scope = captureLocalIdentityScope(getChatIdentityScope());
    if (this.#shutdownFailure) throw this.#shutdownFailure.error;
    const controller = new AbortController();
    const running = Promise.resolve().then(async () => {
      controller.signal.throwIfAborted();
      assertLocalIdentityScope(scope);
      const result = await runWithChatIdentityScope(scope, () => work(controller, scope));
      assertLocalIdentityScope(scope);
      return result;
    });
    this.#running.set(controller, running);
    return running.finally(() => this.#running.delete(controller));
  }

  /** Aborts the running work and waits for it. If some does not end, all later work is refused too. */
  async shutdown(timeoutMs = 5000): Promise<void> {
    for (const controller of this.#running.keys()) controller.abort();
    const settled = Promise.allSettled(this.#running.values());
    try {
      await withDeadline(timeoutMs, () => settled, { what: 'Stopping auxiliary work' });
    } catch (error) {
      this.#shutdownFailure = { error };
      throw error;
    }
  }
}

export const auxiliaryWork = new AuxiliaryWork();

/** Runs `work` under the caller's identity. Rejects if the identity changes before the result is there. */
export function runAuxiliaryQuery<Result>(work: Work<Result>): Promise<Result> {
  return auxiliaryWork.run(work);
}
