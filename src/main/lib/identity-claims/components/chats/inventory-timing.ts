import { createCategoryLogger } from '#main/lib/logging/logger.ts';

const log = createCategoryLogger('Claims');
const reportIntervalMs = 10_000;

/** Logs how the reading of many chats goes on, because it can take minutes. */
export class ChatInventoryTiming {
  readonly #jobId: string;
  readonly #count: number;
  readonly #startedAt = performance.now();
  #reportedAt = this.#startedAt;
  #processedCount = 0;

  constructor(jobId: string, count: number) {
    this.#jobId = jobId;
    this.#count = count;
    this.#report('started');
  }

  progress(processedCount: number): void {
    this.#processedCount = processedCount;
    if (performance.now() - this.#reportedAt < reportIntervalMs) return;
    this.#reportedAt = performance.now();
    this.#report('progress');
  }

  /** Call it also after a failure. */
  finish(): void {
    this.#report(this.#processedCount === this.#count ? 'completed' : 'failed');
  }

  #report(phase: 'started' | 'progress' | 'completed' | 'failed'): void {
    log.info('Migration chat inventory timing', {
      jobId: this.#jobId,
      count: this.#count,
      processedCount: this.#processedCount,
      phase,
      durationMs: Math.round(performance.now() - this.#startedAt),
    });
  }
}
