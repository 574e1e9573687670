import {
  computeNextOccurrenceAfter,
  computeNextRunAtAfterScheduledDispatch,
} from '#shared/scheduled-tasks/occurrences.ts';
import { parseSchedule, type Schedule } from '#shared/scheduled-tasks/schedule.ts';
import type { SlotRegistration } from '#shared/scheduled-tasks/slot-protocol.ts';
import type { TaskRow } from '../task-repository.ts';
import {
  ADMISSION_REGISTER_LATEST_MS,
  type AdmissionContext,
  type AdmissionRow,
  computeAdmissionFallbackAtMs,
  computeAdmissionReserveAtMs,
  getExecutionTargetAt,
  isUnregistered,
  matchesContext,
  MATERIALIZE_HORIZON_MS,
  MAX_MATERIALIZED_OCCURRENCES_PER_TASK,
} from './admission-record.ts';
import type { AdmissionTransitions } from './admission-transitions.ts';
import type { SlotRequestsDeps } from './slot-requests.ts';

export type PlannedTask = Pick<TaskRow, 'id' | 'schedule' | 'nextRunAt'>;
export type RecoveryOutcome =
  | 'ineligible'
  | 'context_unavailable'
  | 'prepared'
  | 'preserved_remote';

export interface OccurrencePlannerDeps extends SlotRequestsDeps {
  getClientInstanceId: () => string;
}

/** Creates the admission records of a task's coming occurrences. */
export class OccurrencePlanner {
  readonly #deps: OccurrencePlannerDeps;
  readonly #transitions: AdmissionTransitions;

  constructor(deps: OccurrencePlannerDeps, transitions: AdmissionTransitions) {
    this.#deps = deps;
    this.#transitions = transitions;
  }

  prepareNewTask(task: PlannedTask, now: number): void {
    this.prepareLocalOccurrences(task, now, 'creation');
    this.materializeTask(task, now);
  }

  /** Gives every occurrence within the horizon a record. */
  materializeTask(task: PlannedTask, now: number): void {
    const { repository, slotClient } = this.#deps;
    const context = slotClient.getContext();
    const schedule = parseSchedule(task.schedule);
    if (!context || !schedule) return;
    const first = this.nextUnmaterialized(task, schedule, now);
    const occurrences = listOccurrences(schedule, first, now + MATERIALIZE_HORIZON_MS);
    for (const at of occurrences.slice(0, MAX_MATERIALIZED_OCCURRENCES_PER_TASK)) {
      const isNear = at - now <= ADMISSION_REGISTER_LATEST_MS;
      const isLocal = isNear || slotClient.getEndpoint().kind !== 'ready';
      const row = this.#create(task.id, at, context, isLocal);
      if (row.state === 'cancelled') this.#reactivate(row, context);
      repository.advanceMaterializedThrough(task.id, task.schedule, at);
    }
  }

  /** Puts the occurrences that are too near to register on the local timer. */
  prepareLocalOccurrences(task: PlannedTask, now: number, reason: string): void {
    const schedule = parseSchedule(task.schedule);
    const context = this.#deps.slotClient.getContext();
    if (!context || !schedule || task.nextRunAt === null || task.nextRunAt <= now) return;
    const near = listOccurrences(schedule, task.nextRunAt, now + ADMISSION_REGISTER_LATEST_MS);
    if (near.length > MAX_MATERIALIZED_OCCURRENCES_PER_TASK) {
      throw new Error('Too many near-term scheduled occurrences');
    }
    for (const at of near) this.prepareLocalOccurrence(task.id, at, reason);
  }

  /** Puts one occurrence on the local timer, unless it has already reached the server. */
  prepareLocalOccurrence(taskId: string, scheduledAt: number, reason: string): AdmissionRow {
    const { repository, slotClient, recordAdmission } = this.#deps;
    const context = slotClient.getContext();
    const known = this.#create(taskId, scheduledAt, context, true);
    if (known.state === 'cancelled') this.#reactivate(known, context);
    if (isUnregistered(known)) this.#transitions.activateLocalStrategyWait(known, context);
    const row = repository.findById(known.id)!;
    if (row.state === 'local_initial_wait') recordAdmission(row, { state: row.state, reason });
    return row;
  }

  /** Returns the record of a due occurrence. One that could not be planned in advance runs from the local timer. */
  requireOccurrence(taskId: string, scheduledAt: number): AdmissionRow {
    const row = this.#deps.repository.find(taskId, scheduledAt);
    if (!row || row.state === 'cancelled' || isUnregistered(row)) {
      return this.prepareLocalOccurrence(taskId, scheduledAt, 'unplanned');
    }
    // Without an account the server cannot be asked, which is no different from not reaching it.
    const isCutOff = getExecutionTargetAt(row) === null && !this.#deps.slotClient.getContext();
    return isCutOff ? this.#transitions.activateLocalStrategyWait(row, undefined) : row;
  }

  prepareRecoveryTask(
    task: PlannedTask,
    now: number,
    reason: 'startup' | 'sleep',
  ): RecoveryOutcome {
    const { id, nextRunAt, schedule } = task;
    if (nextRunAt === null || !(nextRunAt > now)) return 'ineligible';
    if (!this.#deps.slotClient.getContext()) return 'context_unavailable';
    const isNear = nextRunAt - now <= ADMISSION_REGISTER_LATEST_MS;
    if (!isNear || !parseSchedule(schedule)) return 'ineligible';
    const { state } = this.prepareLocalOccurrence(id, nextRunAt, `${reason}_recovery`);
    return state === 'local_initial_wait' ? 'prepared' : 'preserved_remote';
  }

  restoreTaskForEnable({ id, nextRunAt }: PlannedTask, now: number): void {
    const { repository, slotClient, recordAdmission } = this.#deps;
    const context = slotClient.getContext();
    const row = nextRunAt === null ? undefined : repository.find(id, nextRunAt);
    if (!row || !context || !matchesContext(row, context)) return;
    if (!repository.restoreLocalInitialForEnable(row, now)) return;
    const restored = repository.findById(row.id)!;
    recordAdmission(restored, { operation: 'restored', state: restored.state });
  }

  /** Returns the first occurrence that has no record yet, leaving out those that have passed. */
  nextUnmaterialized(task: PlannedTask, schedule: Schedule, now: number): number | null {
    if (task.nextRunAt === null) return null;
    const mark = this.#deps.repository.getMaterializedThrough(task.id, task.schedule);
    if (mark === undefined) return task.nextRunAt;
    const afterMark = computeNextOccurrenceAfter(schedule, mark);
    if (afterMark === null) return null;
    const next = Math.max(afterMark, task.nextRunAt);
    if (next >= now || schedule.kind === 'at') return next;
    return computeNextRunAtAfterScheduledDispatch(schedule, next, now - 1);
  }

  /** Returns when the task's next occurrence without a record enters the horizon. */
  getNextMaterializationAt(task: PlannedTask): number | null {
    const schedule = parseSchedule(task.schedule);
    if (!schedule || !this.#deps.slotClient.getContext()) return null;
    const next = this.nextUnmaterialized(task, schedule, this.#deps.now());
    return next === null ? null : next - MATERIALIZE_HORIZON_MS;
  }

  /** Returns when an occurrence registers, and when it runs if the server is unreachable. */
  computeTimes({ taskId, scheduledAt }: Pick<AdmissionRow, 'taskId' | 'scheduledAt'>) {
    const clientInstanceId = this.#deps.getClientInstanceId();
    return {
      reserveAt: computeAdmissionReserveAtMs(clientInstanceId, taskId, scheduledAt),
      fallbackAt: computeAdmissionFallbackAtMs(clientInstanceId, taskId, scheduledAt),
    };
  }

  #create(
    taskId: string,
    scheduledAt: number,
    context: AdmissionContext | undefined,
    localInitial: boolean,
  ): AdmissionRow {
    const registration: SlotRegistration = {
      client_instance_id: this.#deps.getClientInstanceId(),
      task_id: taskId,
      scheduled_at: new Date(scheduledAt).toISOString(),
    };
    const row = this.#deps.repository.createIfAbsent({
      taskId,
      scheduledAt,
      ...context,
      ...this.computeTimes({ taskId, scheduledAt }),
      state: localInitial ? 'local_initial_wait' : 'waiting_register',
      localInitial,
      requestBody: JSON.stringify(registration),
    });
    this.#deps.recordAdmission(row, { state: row.state });
    return row;
  }

  #reactivate(row: AdmissionRow, context: AdmissionContext | undefined): void {
    const { id, operationVersion: version } = row;
    const { repository } = this.#deps;
    const isActive =
      context &&
      repository.activateLocalInitialForReschedule(
        id,
        version,
        context.accountId,
        context.environmentKey,
      );
    if (!isActive) this.#transitions.activateLocalStrategyWait(row, context);
  }
}

/** Lists the occurrences from `first` to `last`. It stops one past the limit, so that callers can detect it. */
function listOccurrences(schedule: Schedule, first: number | null, last: number): number[] {
  const found: number[] = [];
  let at = first;
  while (at !== null && at <= last && found.length <= MAX_MATERIALIZED_OCCURRENCES_PER_TASK) {
    found.push(at);
    at = computeNextOccurrenceAfter(schedule, at);
  }
  return found;
}
