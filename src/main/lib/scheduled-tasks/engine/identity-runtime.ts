import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { ScheduledTaskAdmissionRepository } from '../admission/admission-repository.ts';
import {
  type AdmissionServiceDeps,
  ScheduledTaskAdmissionService,
} from '../admission/admission-service.ts';
import { IdentityCronRepository } from '../task-repository.ts';
import type { CronTracking } from '../tracking/cron-tracking.ts';
import { CronIdentityTimer, MAX_TIMER_DELAY_MS } from './identity-timer.ts';
import { OccurrenceDispatcher, type RecoveryReason } from './occurrence-dispatcher.ts';
import type { TaskRuns } from './task-runs.ts';

export interface IdentityCronRuntimeDeps extends Omit<
  AdmissionServiceDeps,
  'repository' | 'assertCurrent' | 'recordAdmission'
> {
  runs: TaskRuns;
  tracking: CronTracking;
  isModeAllowed: (sessionNamespace: string) => boolean;
  onChanged: () => void;
}

/** The wait when something is already due, so that a pass that changes nothing cannot spin. */
const MIN_REFIRE_GAP_MS = 100;
const keepAdmissionsMs = 7 * 24 * 60 * 60_000;

/** Keeps the schedules of one identity for as long as it is active. */
export class IdentityCronRuntime {
  readonly scope: LocalIdentityScope;
  readonly tasks: IdentityCronRepository;
  readonly admissions: ScheduledTaskAdmissionService;
  readonly #deps: IdentityCronRuntimeDeps;
  readonly #records: ScheduledTaskAdmissionRepository;
  readonly #dispatcher: OccurrenceDispatcher;
  readonly #timer: CronIdentityTimer;
  /** Set until a pass has dealt with the time in which nothing could run. */
  #pendingRecovery: RecoveryReason | undefined = 'startup';
  /** Unknown at first, so the first pass also checks for a changed clock. */
  #lastPassAt = Infinity;

  constructor(scope: LocalIdentityScope, deps: IdentityCronRuntimeDeps) {
    const { runs, tracking, isModeAllowed, onChanged } = deps;
    this.scope = scope;
    this.#deps = deps;
    this.#records = new ScheduledTaskAdmissionRepository(scope);
    this.tasks = new IdentityCronRepository(getDatabase(), scope);
    this.admissions = new ScheduledTaskAdmissionService({
      ...deps,
      repository: this.#records,
      assertCurrent: () => assertLocalIdentityScope(scope),
      recordAdmission: (row, facts) => tracking.recordCronAdmission(scope, row, facts),
    });
    this.admissions.setWakeCallback(() => this.wake());
    this.#dispatcher = new OccurrenceDispatcher({
      tasks: this.tasks,
      admissions: this.admissions,
      isModeAllowed,
      beginRun: (task, scheduledAt) =>
        runs.begin(this.tasks, task, { trigger: 'scheduled', scheduledAt }),
      track: (action) => tracking.withCronTracking(action, scope),
      onChanged,
    });
    this.#timer = new CronIdentityTimer({
      assertScope: assertLocalIdentityScope,
      onError: (error) => this.#retryLater(error),
    });
    this.#timer.rebind(scope);
  }

  /** Runs a pass soon. With a reason, the pass first records the occurrences that have passed as missed. */
  wake(recovery?: RecoveryReason): void {
    this.#pendingRecovery ??= recovery;
    this.#arm(MIN_REFIRE_GAP_MS);
  }

  /** Stops the timer until the next `wake`, while the identity's credential recovers. */
  pause(): void {
    this.#timer.cancel();
  }

  invalidate(): void {
    this.admissions.setWakeCallback(undefined);
    this.admissions.stop();
    this.#timer.rebind(undefined);
  }

  /** Closes what an earlier process left open, and skips the occurrences that have passed, as visible misses. */
  recoverAndSkip(reason: RecoveryReason = 'startup'): void {
    const { runs, now, onChanged } = this.#deps;
    this.tasks.recover(runs.ids);
    this.tasks.clearDisabled();
    this.tasks.repairOverflow();
    this.#dispatcher.skipOverdue(reason, now());
    onChanged();
  }

  #arm(delayMs: number): void {
    this.#timer.arm(delayMs, (scope) => runWithChatIdentityScope(scope, () => this.#runPass()));
  }

  #runPass(): void {
    const { now, log } = this.#deps;
    // The end of the migration wakes the runtime.
    if (businessAdmission.isTaskExecutionBlocked()) return;
    try {
      if (this.#pendingRecovery) this.recoverAndSkip(this.#pendingRecovery);
      this.#pendingRecovery = undefined;
      if (now() < this.#lastPassAt) this.#dispatcher.followClock(now());
      this.#lastPassAt = now();
      this.#dispatcher.runPass(now());
      this.#records.pruneBefore(now() - keepAdmissionsMs);
      const target = this.#dispatcher.getEarliestDispatchAt(now());
      if (target === null) return log.debug('No active tasks, timer not armed');
      this.#arm(Math.max(target - now(), MIN_REFIRE_GAP_MS));
    } catch (error) {
      this.#retryLater(error);
    }
  }

  #retryLater(error: unknown): void {
    this.#deps.log.error('Failed to process scheduled tasks', { error: errorMessage(error) });
    this.#arm(MAX_TIMER_DELAY_MS);
  }
}
