import { untilAborted } from '#shared/async/abort.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import { requireCronPayload } from '../payload.ts';
import type { TaskExecutor } from './task-runs.ts';

/** A task can be due before the applications have started. */
const startTimeoutMs = 60_000;

/** Hands the tasks that applications have scheduled to whoever runs the agents of applications. */
export class ApplicationRuns {
  readonly #provided = new Emitter();
  #executor: TaskExecutor | undefined;

  /** Carries out the tasks of applications until disposed. */
  provide(executor: TaskExecutor): Dispose {
    this.#executor = executor;
    this.#provided.emit();
    return () => {
      if (this.#executor === executor) this.#executor = undefined;
    };
  }

  /** Returns an executor for all tasks, which leaves those of the user to `execute`. */
  or(execute: TaskExecutor): TaskExecutor {
    return async (run) => {
      if (!requireCronPayload(run.task).application) return execute(run);
      if (!this.#executor) {
        await untilAborted(waitAtMost(startTimeoutMs, this.#nextProvision()), run.signal);
      }
      if (this.#executor) return this.#executor(run);
      throw new CodedError('CAPABILITY_UNAVAILABLE');
    };
  }

  #nextProvision(): Promise<void> {
    return new Promise((resolve) => {
      const stop = this.#provided.on(() => {
        stop();
        resolve();
      });
    });
  }
}

export const applicationRuns = new ApplicationRuns();
