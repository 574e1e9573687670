import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError } from '#shared/errors.ts';

interface Operation<Result> {
  session: string;
  abortController: AbortController;
  done: boolean;
  promise: Promise<Result>;
}

const maxOperations = 500;

/** Runs the prompt submissions of each session one at a time, and joins repeated submissions of one operation. */
export class PromptSubmissionCoordinator<Result = void> {
  readonly #operations = new Map<string, Operation<Result>>();
  readonly #sessions = new KeyedMutex();

  /** Returns the earlier promise if the key is known. A failed operation is forgotten and can run again. */
  run(
    session: string,
    operationKey: string,
    submit: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const known = this.#operations.get(operationKey);
    if (known) return known.promise;
    const abortController = new AbortController();
    const promise = this.#sessions.run(session, async () => {
      try {
        if (abortController.signal.aborted) throw new CodedError('PROMPT_SUBMISSION_CANCELLED');
        const result = await submit(abortController.signal);
        operation.done = true;
        return result;
      } catch (error) {
        this.#operations.delete(operationKey);
        throw error;
      } finally {
        this.#prune();
      }
    });
    const operation: Operation<Result> = { session, abortController, done: false, promise };
    this.#operations.set(operationKey, operation);
    return promise;
  }

  hasPending(session: string): boolean {
    return this.#listPending(session).length > 0;
  }

  /** Aborts the session's running submission and fails those that are waiting. */
  cancel(session: string): void {
    for (const { abortController } of this.#listPending(session)) abortController.abort();
  }

  #listPending(session: string): Operation<Result>[] {
    return [...this.#operations.values()].filter((open) => open.session === session && !open.done);
  }

  #prune(): void {
    for (const [key, { done }] of this.#operations) {
      if (this.#operations.size <= maxOperations) return;
      if (done) this.#operations.delete(key);
    }
  }
}
