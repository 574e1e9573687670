import { createRecordId } from '#main/lib/data/db/columns.ts';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { delay } from '#shared/async/abort.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { RunTrigger } from '#shared/scheduled-tasks/records.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';
import type {
  IdentityCronRepository,
  InterruptionReason,
  RunResult,
  TaskRow,
} from '../task-repository.ts';
import type { CronTracking, RunCapture } from '../tracking/cron-tracking.ts';

const recordRetryMs = 10_000;

export interface RunOptions {
  /** The chat from which the agent asked for the run. */
  callerSourceChatId?: string;
  chatId?: string;
  runId?: string;
}

export interface TaskRun extends RunOptions {
  task: TaskRow;
  runId: string;
  trigger: RunTrigger;
  /** The tasks of the identity that the run belongs to. */
  tasks: IdentityCronRepository;
  /** Aborts when that identity is gone. */
  signal: AbortSignal;
  tracking: RunCapture;
  /** Tells the windows that the run has its chat. */
  onLinked: () => void;
}

/** Carries a run out and resolves once its turn has ended. */
export type TaskExecutor = (run: TaskRun) => Promise<RunResult>;

interface Deps {
  execute: TaskExecutor;
  tracking: Pick<CronTracking, 'captureCronRunTracking'>;
  track: (event: TrackingEvent) => void;
  now: () => number;
  /** Called when a run starts, gets its chat or ends. */
  onChanged: () => void;
  log: CategoryLogger;
}

/** Holds the runs of this process, which can outlive the activation of their identity, and records how they end. */
export class TaskRuns {
  readonly #deps: Deps;
  readonly #controllers = new Map<string, AbortController>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get ids(): string[] {
    return [...this.#controllers.keys()];
  }

  /** Opens the run's log entry and returns the function that starts the run. Call that after the commit. */
  begin(
    tasks: IdentityCronRepository,
    task: TaskRow,
    { scheduledAt, ...options }: RunOptions & { trigger: RunTrigger; scheduledAt: number | null },
  ): () => void {
    const { tracking, now, onChanged } = this.#deps;
    const { runId = createRecordId(), trigger } = options;
    const runAt = now();
    businessAdmission.assertTaskExecutionAvailable();
    if (!tasks.beginRun(task.id, { id: runId, trigger, scheduledAt, runAt })) {
      throw new CodedError('CRON_TASK_CHANGED');
    }
    return () => {
      const controller = new AbortController();
      this.#controllers.set(runId, controller);
      const capture = tracking.captureCronRunTracking(task, { trigger, runId, scheduledAt, runAt });
      const { signal } = controller;
      void this.#executeTask({
        ...options,
        task,
        runId,
        tasks,
        signal,
        tracking: capture,
        onLinked: onChanged,
      });
      onChanged();
    };
  }

  /** Stops every run. Each is recorded as interrupted once its turn has ended. */
  interruptAll(reason: InterruptionReason): void {
    for (const controller of this.#controllers.values()) controller.abort(reason);
  }

  async #executeTask(run: TaskRun): Promise<void> {
    const { execute, now, onChanged, log } = this.#deps;
    const { task, runId, signal } = run;
    const startedAt = now();
    this.#report(CRON_EVENTS.EXECUTION_START, run);
    const result = await businessAdmission
      .runTask(() => execute(run))
      .catch((error: unknown): RunResult => {
        const fields = { taskId: task.id, taskName: task.name, error: errorMessage(error) };
        log.error('Scheduled task execution failed', fields);
        return { status: 'error', error: errorCode(error) ?? errorMessage(error) };
      });
    run.tracking.settled(result.status === 'error' ? 'execution_error' : undefined);
    const endedAt = now();
    // Whoever has signed in instead must not find it in their own log.
    if (signal.reason !== 'identity_unavailable') {
      const { EXECUTION_SUCCESS, EXECUTION_ERROR } = CRON_EVENTS;
      this.#report(result.status === 'ok' ? EXECUTION_SUCCESS : EXECUTION_ERROR, run, {
        duration_ms: endedAt - startedAt,
      });
    }
    // Until its end is stored, which a full disk prevents, the task counts as running and misses its next times.
    while (!this.#tryFinish(run, result, endedAt) && !signal.aborted) {
      await delay(recordRetryMs, signal).catch(() => {});
    }
    this.#controllers.delete(runId);
    onChanged();
  }

  #report(
    eventType: string,
    { task, trigger }: TaskRun,
    fields: { duration_ms?: number } = {},
  ): void {
    this.#deps.track({ event_type: eventType, task_id: task.id, trigger, ...fields });
  }

  /** Returns whether the end is stored. If it never is, the next recovery closes the run. */
  #tryFinish(run: TaskRun, result: RunResult, at: number): boolean {
    try {
      this.#finish(run, result, at);
      return true;
    } catch (error) {
      const fields = { runId: run.runId, error: errorMessage(error) };
      this.#deps.log.error('Failed to record the end of a scheduled run', fields);
      return false;
    }
  }

  #finish({ task, runId, trigger, tasks, signal }: TaskRun, result: RunResult, at: number): void {
    if (signal.aborted && result.status !== 'ok') {
      tasks.captureInterruption(task.id, runId)(signal.reason as InterruptionReason, at);
      return;
    }
    tasks.finishRun(task.id, runId, result, at);
    if (task.deleteAfterRun && trigger === 'scheduled' && result.status === 'ok') {
      // A task that the user has changed during the run stays, because it may have a new time.
      tasks.revise(task, { deletedAt: new Date(at), enabled: false, nextRunAt: null });
    }
  }
}
