import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';

/**
 * What a migration can block: all business work, only tasks (turns and scheduled runs), or changes to the shared
 * settings.
 */
type Section = 'business' | 'tasks' | 'settings';

/** Admits work on the user's data, so that a migration never moves data that is in use. */
export class BusinessAdmission {
  readonly #closed = new Map<symbol, Section>();
  readonly #resumed = new Emitter();
  readonly #idle = new Emitter();
  readonly #running = new Set<{ label: string }>();

  /** Fires when task execution is unblocked. */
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

  /** Resolves as soon as no migration blocks task execution. */
  async whenTaskExecutionAvailable(): Promise<void> {
    while (this.isTaskExecutionBlocked()) await next(this.#resumed);
  }

  /** Runs an operation that a migration has to wait for. Throws if business work is blocked. */
  async run<Result>(operation: () => Promise<Result>, label = 'operation'): Promise<Result> {
    this.assertAvailable();
    return this.#admit(operation, label);
  }

  async runTask<Result>(operation: () => Promise<Result>): Promise<Result> {
    this.assertTaskExecutionAvailable();
    return this.#admit(operation, 'task');
  }

  /** Blocks new work until the returned function is called. Running work continues; `whenIdle` waits for it. */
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
    if (this.#running.size > 0) await next(this.#idle);
  }

  /** Returns the labels of the operations in flight, so that a migration can log what it waits for. */
  listRunning(): string[] {
    return Array.from(this.#running, ({ label }) => label);
  }

  #isClosed(section: Section): boolean {
    return [...this.#closed.values()].includes(section);
  }

  async #admit<Result>(operation: () => Promise<Result>, label: string): Promise<Result> {
    const entry = { label };
    this.#running.add(entry);
    try {
      return await operation();
    } finally {
      this.#running.delete(entry);
      if (this.#running.size === 0) this.#idle.emit();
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
