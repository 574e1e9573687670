import Database from '#platform/system/sqlite.ts';
import { delay } from '#shared/async/abort.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const retryIntervalMs = 50;

/**
 * Admits one writer at a time, also among the processes that use the same store. It is a lock that SQLite holds on a
 * file, so the system releases it when a process dies.
 */
export class StoreWriteLock {
  readonly #file: string;
  readonly #log: Pick<CategoryLogger, 'info'>;
  readonly #queue = new KeyedMutex();

  constructor(file: string, log: Pick<CategoryLogger, 'info'>) {
    this.#file = file;
    this.#log = log;
  }

  run<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#queue.run(this.#file, async () => {
      let release = this.#tryAcquire();
      if (!release) this.#log.info('Waiting for another process that changes applications');
      while (!release) {
        await delay(retryIntervalMs);
        release = this.#tryAcquire();
      }
      return work().finally(release);
    });
  }

  /** Works like `run`, but returns undefined at once if another process writes. */
  tryRun<Result>(work: () => Promise<Result>): Promise<Result | undefined> {
    return this.#queue.run(this.#file, async () => {
      const release = this.#tryAcquire();
      return release ? work().finally(release) : undefined;
    });
  }

  #tryAcquire(): (() => void) | undefined {
    const database = new Database(this.#file, { timeout: 0 });
    try {
      // A full disk has no room for a journal, and whoever makes room there needs the lock.
      database.pragma('journal_mode = MEMORY');
      database.exec('BEGIN EXCLUSIVE');
      return () => database.close();
    } catch (error) {
      database.close();
      if (errorCode(error)?.startsWith('SQLITE_BUSY')) return undefined;
      throw error;
    }
  }
}
