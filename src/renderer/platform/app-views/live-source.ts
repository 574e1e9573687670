import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { viewError } from './errors.ts';

const preparationMs = 10_000;

type Bind = (signal: AbortSignal) => Promise<Dispose | undefined>;

/** Material that the page and a document keep in step, from the first request for it until it is revoked. */
export class LiveSource {
  readonly #bind: Bind;
  #isRequested = false;
  #pending: Promise<void> | undefined;
  #lifetime = new AbortController();
  #release: Dispose | undefined;

  constructor(bind: Bind) {
    this.#bind = bind;
  }

  async ensure(signal: AbortSignal): Promise<void> {
    this.#isRequested = true;
    if (this.#release) return;
    if (this.#pending) {
      await this.#pending;
      return;
    }
    const pending = withPreparationLimit(() => this.refresh(signal), signal);
    this.#pending = pending;
    try {
      await pending;
    } catch (error) {
      if (this.#pending === pending) this.revoke();
      throw error;
    } finally {
      if (this.#pending === pending) this.#pending = undefined;
    }
  }

  /** Binds the material again, if the document uses it. */
  async refresh(outer: AbortSignal): Promise<void> {
    if (!this.#isRequested) return;
    this.#end();
    const { signal } = this.#lifetime;
    const release = await this.#bind(AbortSignal.any([outer, signal]));
    if (signal.aborted || outer.aborted) release?.();
    else this.#release = release;
  }

  revoke(): void {
    this.#isRequested = false;
    this.#pending = undefined;
    this.#end();
  }

  #end(): void {
    const release = this.#release;
    this.#release = undefined;
    this.#lifetime.abort();
    this.#lifetime = new AbortController();
    release?.();
  }
}

async function withPreparationLimit<Value>(
  work: () => Promise<Value>,
  signal: AbortSignal,
): Promise<Value> {
  signal.throwIfAborted();
  let value: Value;
  try {
    value = await withDeadline(preparationMs, work, { signal });
  } catch (error) {
    if (signal.aborted) throw viewError('CANCELLED', 'Annotation snapshot cancelled');
    if (!(error instanceof DeadlineError)) throw error;
    throw viewError('CAPABILITY_TIMEOUT', 'Annotation preparation timed out');
  }
  signal.throwIfAborted();
  return value;
}
