import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

type Counter =
  | 'flush_failed'
  | 'receive_failed'
  | 'receiver_error'
  | 'diagnostic_persist_failed'
  | 'pending_projection_failed';
type Warning =
  | 'business_queue_limit'
  | 'topology_edge_limit'
  | 'root_persist_failed'
  | 'pending_projection_failed';

/** Follows the writes of spans. What fails is counted and never reaches the turns. */
export class TraceWrites {
  /** Counts what went wrong, for the diagnostic package. */
  readonly counters: Partial<Record<Counter, number>> = {};
  readonly #log: CategoryLogger;
  readonly #running = new Set<Promise<unknown>>();

  constructor(log: CategoryLogger) {
    this.#log = log;
  }

  get runningCount(): number {
    return this.#running.size;
  }

  /** Remembers a write until it has settled. Its failure is only counted. */
  track(write: Promise<unknown>, counter?: Counter): Promise<void> {
    const tracked = this.ifPossible(write, counter).then(() => {
      this.#running.delete(tracked);
    });
    this.#running.add(tracked);
    return tracked;
  }

  /** Returns the result of a write, or undefined if it fails. */
  async ifPossible<Result>(
    write: Promise<Result>,
    counter: Counter = 'diagnostic_persist_failed',
  ): Promise<Result | undefined> {
    try {
      return await write;
    } catch (error) {
      this.count(counter);
      const facts = { counter, error: errorMessage(error) };
      this.#log.debug('Failed to store a trace', facts);
      if (counter === 'pending_projection_failed') this.warn(counter);
      return undefined;
    }
  }

  /** Waits for the writes that have begun. Those that follow may never end while turns run. */
  async settle(): Promise<void> {
    await Promise.all(this.#running);
  }

  count(counter: Counter): void {
    this.counters[counter] = (this.counters[counter] ?? 0) + 1;
  }

  warn(warning: Warning): void {
    this.#log.warn('A trace is incomplete', { warning });
  }
}
