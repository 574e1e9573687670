import { delay } from '#shared/async/abort.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Has the batch sent again after the shortest delay, because the cause of the failure is removed. */
export class RetryableError extends CodedError {
  constructor(message: string) {
    super('REMOTE_CONTROL_CREDENTIALS_RENEWED', { message });
  }
}

interface Options<Event> {
  maxBatchSize: number;
  /** The oldest events are dropped when more wait. */
  maxQueueSize: number;
  baseDelayMs: number;
  maxDelayMs: number;
  jitterMs: number;
  /** Throws if the batch is to be sent again. */
  send: (batch: readonly Event[]) => Promise<void>;
  log: CategoryLogger;
}

/** Sends events in order and in batches. A batch that fails is repeated until it arrives or the uploader is closed. */
export class EventUploader<Event> {
  readonly #options: Options<Event>;
  readonly #closed = new AbortController();
  #queue: Event[] = [];
  #running: Promise<void> | undefined;

  constructor(options: Options<Event>) {
    this.#options = options;
  }

  enqueue(events: readonly Event[]): void {
    if (this.#closed.signal.aborted || events.length === 0) return;
    this.#queue.push(...events);
    const { maxQueueSize, log } = this.#options;
    const excess = this.#queue.length - maxQueueSize;
    if (excess > 0) {
      this.#queue.splice(0, excess);
      log.warn('Dropped the oldest events of a remote session', { count: excess });
    }
    this.#running ??= this.#run().finally(() => (this.#running = undefined));
  }

  /** Waits until all events are sent, at most for the given time. */
  async flush(timeoutMs: number): Promise<void> {
    const timer = new AbortController();
    const expired = delay(timeoutMs, timer.signal).catch(() => {});
    await Promise.race([this.#running, expired]);
    timer.abort();
  }

  close(): void {
    this.#closed.abort();
    this.#queue = [];
  }

  async #run(): Promise<void> {
    const { maxBatchSize, baseDelayMs, maxDelayMs, jitterMs, send, log } = this.#options;
    const { signal } = this.#closed;
    let wasRetryable = false;
    for (let retries = 0; this.#queue.length > 0 && !signal.aborted;) {
      const batch = this.#queue.splice(0, maxBatchSize);
      try {
        await send(batch);
        retries = 0;
        wasRetryable = false;
      } catch (error) {
        this.#queue.unshift(...batch);
        const isRetryable = error instanceof RetryableError;
        // If it happens again at once, the cause was not removed.
        if (isRetryable && !wasRetryable) retries = 0;
        wasRetryable = isRetryable;
        log.debug('Failed to send events', { count: batch.length, error: errorMessage(error) });
        const waitMs = backoffDelay(retries++, { firstMs: baseDelayMs, maxMs: maxDelayMs });
        await delay(waitMs + Math.random() * jitterMs, signal).catch(() => {});
      }
    }
  }
}
