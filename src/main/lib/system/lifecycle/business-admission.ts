import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';

/**
 * What a migration of the data keeps shut: all business work, only the work on tasks (turns, scheduled runs), or
 * changes to the settings that all identities share.
 */
type Section = 'business' | 'tasks' | 'settings';

/** Whoever works on the user's data asks here first, so that the data never moves under running work. */
export class BusinessAdmission {
  readonly #closed = new Map<symbol, Section>();
  readonly #resumed = new Emitter();
  readonly #idle = new Emitter();
  #running = 0;

  /** Hears when tasks may go on. */
  readonly onTaskExecutionResumed = this.#resumed.on;

  isBlocked(): boolean {
    return this.#isClosed('business');
  }

  isTaskExecutionBlocked(): boolean {
    return this.isBlocked() || this.#isClosed('tasks');
  }

  isMigrationBlocked(): boolean {
    return this.#isClosed('settings');
  }

  assertAvailable(): void {
    if (this.isBlocked()) throw new CodedError('SELECTIVE_MIGRATION_IN_PROGRESS');
  }

  assertTaskExecutionAvailable(): void {
    if (this.isTaskExecutionBlocked()) throw new CodedError('SELECTIVE_MIGRATION_IN_PROGRESS');
  }

  /** Settles when tasks may begin: at once, unless a migration holds them. */
  async whenTaskExecutionAvailable(): Promise<void> {
    while (this.isTaskExecutionBlocked()) await next(this.#resumed);
  }

  /** Work that a migration waits for. */
  async run<Result>(operation: () => Promise<Result>): Promise<Result> {
    this.assertAvailable();
    return this.#admit(operation);
  }

  async runTask<Result>(operation: () => Promise<Result>): Promise<Result> {
    this.assertTaskExecutionAvailable();
    return this.#admit(operation);
  }

  /** Lets nothing new begin. What already runs goes on: `whenIdle` says when it has ended. */
  close(section: Section): Dispose {
    const key = Symbol(section);
    this.#closed.set(key, section);
    return () => {
      const wasBlocked = this.isTaskExecutionBlocked();
      this.#closed.delete(key);
      if (wasBlocked && !this.isTaskExecutionBlocked()) this.#resumed.emit();
    };
  }

  async whenIdle(): Promise<void> {
    if (this.#running > 0) await next(this.#idle);
  }

  #isClosed(section: Section): boolean {
    return [...this.#closed.values()].includes(section);
  }

  async #admit<Result>(operation: () => Promise<Result>): Promise<Result> {
    this.#running += 1;
    try {
      return await operation();
    } finally {
      this.#running -= 1;
      if (this.#running === 0) this.#idle.emit();
    }
  }
}

function next(event: Emitter): Promise<void> {
  return new Promise((resolve) => {
    const stop = event.on(() => {
      stop();
      resolve();
    });
  });
}

export const businessAdmission = new BusinessAdmission();
