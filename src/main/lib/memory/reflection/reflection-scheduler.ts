import { randomUUID } from 'node:crypto';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { type AsyncDispose, type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { onAwarenessSettingsChanged } from '../awareness-settings.ts';
import { agentWriteStarting } from '../memory-events.ts';
import { removeOldSavedStates } from '../reminders/bootstrap-hash-tracker.ts';
import { retryCloudRemovals } from '../reminders/cloud-removals.ts';
import { DEFAULT_AGENT_NAME } from '../store/awareness-paths.ts';
import { removeStaleLocks } from '../store/file-lock.ts';
import { getDailyNotesDirectory } from '../tools/daily-notes.ts';
import type {
  ReflectionDecision,
  ReflectionRequest,
  ReflectionResult,
} from './reflection-records.ts';

interface ReflectionTask {
  shouldRun(): Promise<ReflectionDecision | null>;
  run(request: ReflectionRequest): Promise<ReflectionResult>;
}

interface Options {
  checkIntervalMs?: number;
  /** How long no turn may have run before a reflection starts. */
  idleMs?: number;
  log: CategoryLogger;
}

/** Runs reflections while no turn runs, one at a time. */
export class ReflectionScheduler {
  readonly #options: Required<Options>;
  readonly #tasks = new Set<ReflectionTask>();
  readonly #pauses = new Set<symbol>();
  #running: { abort: AbortController; ended: Promise<unknown> } | undefined;
  #lastActivity = -Infinity;

  constructor({ checkIntervalMs = 10 * 60_000, idleMs = 3 * 60_000, log }: Options) {
    this.#options = { checkIntervalMs, idleMs, log };
  }

  register(task: ReflectionTask): Dispose {
    this.#tasks.add(task);
    return () => void this.#tasks.delete(task);
  }

  start(): AsyncDispose {
    const timer = setInterval(() => void this.check(), this.#options.checkIntervalMs).unref();
    const unsubscribes = [
      agentWriteStarting.on(() => this.#running?.abort.abort()),
      onAwarenessSettingsChanged(({ awarenessEnabled }) => {
        if (!awarenessEnabled) this.#running?.abort.abort();
      }),
    ];
    return async () => {
      clearInterval(timer);
      disposeAll(unsubscribes);
      this.#running?.abort.abort();
      await this.#running?.ended;
    };
  }

  /** Cancels the running reflection and starts no other until the returned function is called. */
  pause(): Dispose {
    const pause = Symbol('pause');
    this.#pauses.add(pause);
    this.#running?.abort.abort();
    return () => {
      if (this.#pauses.delete(pause)) this.#lastActivity = performance.now();
    };
  }

  /** Runs what is due for the signed-in identity. It never rejects. */
  async check(): Promise<void> {
    const isIdle = performance.now() - this.#lastActivity >= this.#options.idleMs;
    if (!isIdle || !this.#isFree) return;
    try {
      await runWithChatIdentityScope(captureLocalIdentityScope(), async () => {
        await retryCloudRemovals();
        await removeOldSavedStates(DEFAULT_AGENT_NAME);
        await removeStaleLocks(getDailyNotesDirectory());
        for (const task of this.#tasks) {
          const decision = await task.shouldRun();
          if (decision && this.#isFree) await this.#run(task, decision, true);
        }
      });
    } catch (error) {
      this.#options.log.debug('Reflection check failed', { errorName: errorName(error) });
    }
  }

  /** Runs a reflection that the user has asked for, after those that are running or were asked for earlier. */
  async runNow(decision: ReflectionDecision): Promise<ReflectionResult> {
    while (this.#running) await this.#running.ended;
    const [task] = this.#tasks;
    if (!task) throw new Error('Reflection is not available');
    return this.#run(task, decision, false);
  }

  get #isFree(): boolean {
    return this.#pauses.size === 0 && !this.#running;
  }

  async #run(
    task: ReflectionTask,
    decision: ReflectionDecision,
    isAutomatic: boolean,
  ): Promise<ReflectionResult> {
    const abort = new AbortController();
    if (this.#pauses.size > 0) abort.abort();
    const { signal } = abort;
    const result = task.run({ reviewId: randomUUID(), decision, signal, isAutomatic });
    const running = { abort, ended: Promise.allSettled([result]) };
    this.#running = running;
    try {
      return await result;
    } finally {
      if (this.#running === running) this.#running = undefined;
    }
  }
}
