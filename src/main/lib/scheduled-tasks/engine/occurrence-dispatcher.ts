import {
  computeMissedOccurrences,
  computeNextOccurrenceAfter,
  computeNextRunAt,
  MISSED_OCCURRENCE_CAP,
} from '#shared/scheduled-tasks/occurrences.ts';
import type { MissReason } from '#shared/scheduled-tasks/records.ts';
import { parseSchedule, type Schedule } from '#shared/scheduled-tasks/schedule.ts';
import {
  type AdmissionRow,
  getExecutionTargetAt,
  isAccountedFor,
  MATERIALIZE_HORIZON_MS,
  storedMissReason,
} from '../admission/admission-record.ts';
import { earliestOf, type ScheduledTaskAdmissionService } from '../admission/admission-service.ts';
import type { IdentityCronRepository, TaskRow } from '../task-repository.ts';
import type { CronTrackingService } from '../tracking/tracking-service.ts';

export type RecoveryReason = 'startup' | 'sleep' | 'migration';

interface Deps {
  tasks: IdentityCronRepository;
  admissions: ScheduledTaskAdmissionService;
  isModeAllowed: (sessionNamespace: string) => boolean;
  /** Opens the run's log entry in the caller's transaction, and returns the function that starts the run. */
  beginRun: (task: TaskRow, scheduledAt: number) => () => void;
  track: (action: (tracking: CronTrackingService) => void) => void;
  onChanged: () => void;
}

/** An occurrence that the timer reaches later than this is missed. It spans one full wait of the timer. */
const lateToleranceMs = 2 * 60_000;
/** After a smaller step back, tasks simply wait for the clock to catch up. */
const clockSetBackToleranceMs = 30 * 60_000;
/** The server may keep an occurrence queued for this long. */
const requestDeadlineMs = 30 * 60_000;

/**
 * Turns each due occurrence into exactly one run or one visible miss. A task's `nextRunAt` is its first occurrence
 * that is neither, and it moves on in the transaction that records the outcome.
 */
export class OccurrenceDispatcher {
  readonly #deps: Deps;
  /** Holds the tasks whose near occurrence could not be prepared at start-up or after sleep. */
  readonly #pendingRecoveryTaskIds = new Map<string, 'startup' | 'sleep'>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Plans the coming occurrences, asks the server about them, and settles those that are due. If a task fails, it
   * throws only after the others have had their turn.
   */
  runPass(now: number): void {
    const { tasks, admissions } = this.#deps;
    tasks.transaction(() => this.#materializeAdmissions(now));
    admissions.dispatch(now);
    this.#projectMisses();
    const failures: unknown[] = [];
    for (const { id } of tasks.due(now)) {
      try {
        let task = tasks.find(id);
        while (task && this.#settleNextOccurrence(task, now)) task = tasks.find(id);
      } catch (error) {
        failures.push(error);
      }
    }
    admissions.cancelAbandoned(now, new Set(tasks.due(now).map(({ id }) => id)));
    if (failures.length > 0) throw failures[0];
  }

  /**
   * Plans the tasks again after the clock was set back or the time zone has changed. What was only recorded as missed is
   * planned once more; what has run is not.
   */
  followClock(now: number): void {
    const { tasks, admissions, onChanged } = this.#deps;
    for (const task of tasks.listAll()) {
      const schedule = parseSchedule(task.schedule);
      const { id, enabled, nextRunAt: planned } = task;
      const isSoon = planned !== null && planned <= now + clockSetBackToleranceMs;
      if (!schedule || !enabled || isSoon) continue;
      const hasRun = (at: number): boolean => {
        const admission = admissions.getOccurrence(id, at);
        return isAccountedFor(admission) && admission?.state !== 'missed';
      };
      let next = findFirstOccurrence(schedule, planned, now);
      while (next !== null && next !== planned && hasRun(next)) {
        next = computeNextOccurrenceAfter(schedule, next);
      }
      if (next === planned) continue;
      tasks.transaction(() => {
        admissions.cancelTask(id);
        admissions.forgetMissesAfter(id, now);
        tasks.forgetMissesAfter(id, now);
        tasks.replan(task, next);
      });
      onChanged();
    }
  }

  /** Records what fell due while nothing could run it, and moves every overdue task to its next occurrence. */
  skipOverdue(reason: RecoveryReason, now: number): void {
    const { tasks, admissions } = this.#deps;
    const overdue = tasks.due(now - 1);
    for (const task of overdue.filter(({ activeRunId }) => activeRunId === null)) {
      tasks.transaction(() => {
        // The misses come first: cancelling would otherwise hide them from the run log.
        this.#recordGap(task, now + 1, reason);
        admissions.cancelTask(task.id);
        tasks.skipMissed(task, now);
      });
    }
    admissions.recoverExpired(reason, now, new Set(overdue.map(({ id }) => id)));
    this.#projectMisses();
    if (reason === 'migration') return;
    for (const { id } of tasks.due(now + MATERIALIZE_HORIZON_MS)) {
      this.#pendingRecoveryTaskIds.set(id, reason);
    }
  }

  /** Returns when the next pass is needed, or null if no task is planned. */
  getEarliestDispatchAt(now: number): number | null {
    const { tasks, admissions } = this.#deps;
    const horizon = now + MATERIALIZE_HORIZON_MS;
    const firstBeyond = tasks.findEarliestRunAfter(horizon);
    const near = tasks.due(horizon).flatMap((task) => {
      const { id, nextRunAt } = task;
      // An overdue task is waiting for the server or for its previous run, and is looked at once a minute.
      const lookAt = nextRunAt! > now ? nextRunAt : now + 60_000;
      const materializeAt = this.#pendingRecoveryTaskIds.has(id)
        ? null
        : admissions.planner.getNextMaterializationAt(task);
      return [lookAt, materializeAt];
    });
    const beyond = firstBeyond === null ? null : firstBeyond - MATERIALIZE_HORIZON_MS;
    return earliestOf([admissions.getEarliestActionAt(), beyond, ...near]);
  }

  #materializeAdmissions(now: number): void {
    const { tasks, admissions, track } = this.#deps;
    const pending = new Map(this.#pendingRecoveryTaskIds);
    this.#pendingRecoveryTaskIds.clear();
    for (const task of tasks.due(now + MATERIALIZE_HORIZON_MS)) {
      const reason = pending.get(task.id);
      if (
        reason &&
        admissions.planner.prepareRecoveryTask(task, now, reason) === 'context_unavailable'
      ) {
        this.#pendingRecoveryTaskIds.set(task.id, reason);
      }
      track((tracking) => tracking.snapshot(task, 'change'));
      admissions.planner.materializeTask(task, now);
    }
  }

  /** Returns true if the task has moved on, so that its next occurrence needs a look. */
  #settleNextOccurrence(task: TaskRow, now: number): boolean {
    const { tasks, admissions, isModeAllowed } = this.#deps;
    const dueAt = task.nextRunAt;
    if (!task.enabled || dueAt === null || dueAt > now) return false;
    const admission = admissions.planner.requireOccurrence(task.id, dueAt);
    if (isAccountedFor(admission)) return tasks.advancePast(task, dueAt);

    const isAllowed = isModeAllowed(task.sessionNamespace);
    const reason = isAllowed ? findMissReason(task, admission, now) : 'mode_policy_rejected';
    if (reason) {
      // Occurrences that are still within the tolerance get their own chance.
      const until = Math.max(dueAt + 1, now - lateToleranceMs);
      return tasks.transaction(() => {
        this.#recordGap(task, until, reason);
        return tasks.advancePast(task, until - 1);
      });
    }
    if (task.activeRunId !== null) admissions.holdBehindPrevious(admission);
    else if ((getExecutionTargetAt(admission) ?? Infinity) <= now)
      this.#start(task, admission, now);
    return false;
  }

  #start(task: TaskRow, admission: AdmissionRow, now: number): void {
    const { tasks, admissions, beginRun } = this.#deps;
    const launch = tasks.transaction(() => {
      if (!admissions.claim(admission, now)) return undefined;
      tasks.advancePast(task, admission.scheduledAt);
      return beginRun(task, admission.scheduledAt);
    });
    launch?.();
  }

  /** Writes one log entry for the task's unrun occurrences before `until`. */
  #recordGap(task: TaskRow, until: number, reason: MissReason): void {
    const { tasks, admissions, track, onChanged } = this.#deps;
    const from = task.nextRunAt!;
    const schedule = parseSchedule(task.schedule);
    const listed = schedule ? computeMissedOccurrences(schedule, from, until) : [];
    // After a change of this computer's zone, the planned run is no longer one of the schedule's times.
    const occurrences = [...new Set([from, ...listed])].slice(0, MISSED_OCCURRENCE_CAP);
    const missed = occurrences.filter(
      (at) => !isAccountedFor(admissions.getOccurrence(task.id, at)),
    );
    admissions.missBefore(task.id, until, reason);
    if (missed[0] === undefined) return;
    tasks.recordMiss(task.id, missed[0], reason, missed.length);
    const isCapped = occurrences.length === MISSED_OCCURRENCE_CAP;
    track((tracking) => tracking.gap(task, from, until, missed.length, isCapped, reason));
    onChanged();
  }

  #projectMisses(): void {
    const { tasks, admissions, onChanged } = this.#deps;
    for (const row of admissions.listPendingMisses()) {
      tasks.transaction(() => {
        tasks.recordMiss(row.taskId, row.scheduledAt, storedMissReason(row));
        admissions.acknowledgeMiss(row.id);
      });
      onChanged();
    }
  }
}

/** Returns the first occurrence after `now`. An interval keeps the grid of its planned run. */
function findFirstOccurrence(
  schedule: Schedule,
  planned: number | null,
  now: number,
): number | null {
  if (schedule.kind !== 'every' || planned === null) return computeNextRunAt(schedule, now);
  return planned - Math.floor((planned - now - 1) / schedule.everyMs) * schedule.everyMs;
}

/** Returns why a due occurrence can no longer run, if that is so. */
function findMissReason(
  task: TaskRow,
  admission: AdmissionRow,
  now: number,
): MissReason | undefined {
  const { scheduledAt, waitingPrevious } = admission;
  const schedule = parseSchedule(task.schedule);
  const isOvertaken =
    ((schedule && computeNextOccurrenceAfter(schedule, scheduledAt)) ?? Infinity) <= now;
  if (waitingPrevious || task.activeRunId !== null) return isOvertaken ? 'superseded' : undefined;
  const target = getExecutionTargetAt(admission);
  if (now > (target ?? scheduledAt + requestDeadlineMs) + lateToleranceMs) {
    return target === null ? 'request_deadline' : 'timer_late';
  }
  return isOvertaken ? 'superseded' : undefined;
}
