import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { MissReason } from '#shared/scheduled-tasks/records.ts';
import {
  ADMISSION_REGISTER_LATEST_MS,
  type AdmissionContext,
  type AdmissionRow,
  clearedServerFields,
  clearedWaitFields,
  computeAdmissionReserveAtMs,
  getExecutionTargetAt,
  getRequestAt,
  IDENTITY_RECHECK_MS,
  isRegistrationLate,
  isWaiting,
  matchesContext,
  MAX_INFLIGHT_REQUESTS,
  PROTOCOL_VERSION,
} from './admission-record.ts';
import { AdmissionTransitions } from './admission-transitions.ts';
import { OccurrencePlanner, type OccurrencePlannerDeps } from './occurrence-planner.ts';
import { SlotRequests } from './slot-requests.ts';

export type AdmissionServiceDeps = OccurrencePlannerDeps;

/** Takes each occurrence through the slot protocol, or onto the local timer, until the engine may run it. */
export class ScheduledTaskAdmissionService {
  readonly planner: OccurrencePlanner;
  readonly #deps: AdmissionServiceDeps;
  readonly #transitions: AdmissionTransitions;
  readonly #requests: SlotRequests;
  #wakeCallback: (() => void) | undefined;
  #stopped = false;

  constructor(deps: AdmissionServiceDeps) {
    this.#deps = deps;
    this.#transitions = new AdmissionTransitions(deps);
    this.#requests = new SlotRequests(deps, this.#transitions);
    this.planner = new OccurrencePlanner(deps, this.#transitions);
  }

  /** The callback is called after each request, because its answer changes when the engine must act. */
  setWakeCallback(callback: (() => void) | undefined): void {
    this.#wakeCallback = callback;
  }

  stop(): void {
    this.#stopped = true;
    for (const id of this.#transitions.inflight.keys()) this.#transitions.abortRequest({ id });
  }

  getOccurrence(taskId: string, scheduledAt: number): AdmissionRow | undefined {
    return this.#deps.repository.find(taskId, scheduledAt);
  }

  /** Migrates outdated records and starts the requests that are due. */
  dispatch(now: number): void {
    const { repository, slotClient } = this.#deps;
    const context = slotClient.getContext();
    if (!context || this.#stopped) return;
    this.recoverNearFutureUnregisteredOccurrences(context, now, 'scheduler');
    const isLocalOnly = slotClient.getEndpoint().kind !== 'ready';
    for (const row of repository.listActive()) {
      if (row.protocolVersion !== PROTOCOL_VERSION) this.migrateLegacy(row, context, now);
      else if (!isWaiting(row)) continue;
      else if (!matchesContext(row, context))
        this.migrateContextChangedOccurrence(row, context, now);
      else if (isLocalOnly) this.#transitions.activateLocalStrategyWait(row, context);
      else this.#step(row, context, now);
    }
  }

  /** Claims an occurrence whose time has come. Returns false if it must wait for the server after all. */
  claim(waiting: AdmissionRow, now: number): boolean {
    const { repository, recordAdmission } = this.#deps;
    const serverNow = now + (waiting.clockOffsetMs ?? 0);
    if (waiting.state === 'granted' && serverNow > (waiting.expiresAt ?? Infinity)) {
      this.#transitions.update(waiting, 'requeueing', { nextRetryAt: null });
      return false;
    }
    const row = waiting.fallbackEligible
      ? this.#transitions.update(waiting, 'local_granted')
      : waiting;
    if (!row || !repository.claimStarted(row.id, [row.state], now, row)) return false;
    this.#transitions.abortRequest(row);
    const running = repository.findById(row.id)!;
    this.#transitions.recordTransition(row, running);
    recordAdmission(running, { operation: 'dispatch', state: row.state, at: now });
    return true;
  }

  /** Holds an occurrence back until the task's previous run has ended. */
  holdBehindPrevious(row: AdmissionRow): void {
    if (!row.waitingPrevious) this.#transitions.update(row, row.state, { waitingPrevious: true });
  }

  /** Ends the task's waiting occurrences before `until` as missed. The caller writes them to the run log. */
  missBefore(taskId: string, until: number, reason: MissReason): void {
    for (const row of this.#deps.repository.listActiveForTask(taskId)) {
      if (!isWaiting(row) || row.scheduledAt >= until) continue;
      this.#transitions.finishMissed(row, reason, { projectedAt: this.#deps.now() });
    }
  }

  /** Ends as missed every waiting record whose time has passed, except those of tasks in `busyTaskIds`. */
  recoverExpired(reason: MissReason, now: number, busyTaskIds: ReadonlySet<string>): void {
    for (const row of this.#deps.repository.listActive()) {
      const isExpired = isWaiting(row) && row.scheduledAt < now && !busyTaskIds.has(row.taskId);
      if (isExpired) this.#transitions.finishMissed(row, reason);
    }
  }

  /**
   * Cancels the passed records of tasks that are not due, such as those planned in another time zone. Nothing would
   * ever claim them, so they would keep the timer firing.
   */
  cancelAbandoned(now: number, dueTaskIds: ReadonlySet<string>): void {
    for (const row of this.#deps.repository.listActive()) {
      if (!isWaiting(row) || row.scheduledAt > now || dueTaskIds.has(row.taskId)) continue;
      this.#transitions.abortRequest(row);
      this.#transitions.update(row, 'cancelled', clearedWaitFields);
    }
  }

  /** Lists the misses that are not in the run log yet. */
  listPendingMisses(): AdmissionRow[] {
    return this.#deps.repository.listUnprojectedMisses(100);
  }

  acknowledgeMiss(id: string): void {
    this.#deps.repository.updateState(id, ['missed'], 'missed', { projectedAt: this.#deps.now() });
  }

  cancelTask(taskId: string): void {
    const { repository, recordAdmission } = this.#deps;
    const waiting = repository.listActiveForTask(taskId).filter(isWaiting);
    for (const row of waiting) this.#transitions.abortRequest(row);
    repository.cancelTask(taskId);
    repository.resetMaterialization(taskId);
    const facts = { operation: 'cancel', state: 'cancelled', reason: 'user_cancelled' } as const;
    for (const { id } of waiting) recordAdmission(repository.findById(id)!, facts);
  }

  forgetMissesAfter(taskId: string, instant: number): void {
    this.#deps.repository.forgetMissesAfter(taskId, instant);
  }

  /** Returns when the engine must next call in, or null if nothing is pending. */
  getEarliestActionAt(): number | null {
    if (this.#stopped) return null;
    const { repository, slotClient } = this.#deps;
    const now = this.#deps.now();
    if (repository.listUnprojectedMisses(1).length > 0) return now;
    const active = repository.listActive();
    const context = slotClient.getContext();
    if (!context) return active.length > 0 ? now + IDENTITY_RECHECK_MS : null;
    const isOutdated = (row: AdmissionRow): boolean =>
      row.protocolVersion !== PROTOCOL_VERSION || !matchesContext(row, context);
    return earliestOf(
      active.filter(isWaiting).map((row) => (isOutdated(row) ? now : this.getActionAt(row, now))),
    );
  }

  getActionAt(row: AdmissionRow, now: number): number | null {
    if (row.startedAt !== null || !isWaiting(row)) return null;
    const { inflight } = this.#transitions;
    const runAt = getExecutionTargetAt(row);
    // The end of the previous run wakes the engine for a record that is held back.
    const target = row.waitingPrevious && runAt !== null && runAt <= now ? null : runAt;
    if (inflight.has(row.id)) return target;
    if (isRegistrationLate(row, now)) return now;
    const isSaturated = inflight.size >= MAX_INFLIGHT_REQUESTS;
    return earliestOf([target, isSaturated ? null : getRequestAt(row, now)]);
  }

  recoverNearFutureUnregisteredOccurrences(
    context: AdmissionContext,
    now: number,
    source: string,
  ): void {
    const { repository, log } = this.#deps;
    const { accountId, environmentKey } = context;
    for (const { id, operationVersion, state, taskId, scheduledAt } of repository.listActive()) {
      const remainingMs = scheduledAt - now;
      const isNear = remainingMs > 0 && remainingMs <= ADMISSION_REGISTER_LATEST_MS;
      if (state !== 'waiting_register' || !isNear) continue;
      if (
        repository.activateLocalInitialForRecovery(id, operationVersion, accountId, environmentKey)
      ) {
        const fields = { taskId, scheduledAt, remainingMs, source };
        log.info('Recovered unregistered near-future occurrence as local initial', fields);
      }
    }
  }

  migrateContextChangedOccurrence(row: AdmissionRow, context: AdmissionContext, now: number): void {
    const { repository } = this.#deps;
    // A record that is already due keeps its turn: the engine decides whether it still runs.
    if (row.scheduledAt <= now)
      return void this.#transitions.activateLocalStrategyWait(row, context);
    this.#transitions.abortRequest(row);
    if (row.scheduledAt - now <= ADMISSION_REGISTER_LATEST_MS) {
      repository.rebindContextChangedOccurrenceAsLocalInitial(row, context, now);
      return;
    }
    const times = this.planner.computeTimes(row);
    repository.rebindContextChangedOccurrenceAsWaitingRegister(row, context, times, now);
  }

  /** Carries a record of an earlier protocol over, or misses it with the reason why that is impossible. */
  migrateLegacy(row: AdmissionRow, context: AdmissionContext, now: number): void {
    const miss = (reason: MissReason): void => void this.#transitions.finishMissed(row, reason);
    const body = parseJson(row.requestBody ?? '');
    this.#transitions.abortRequest(row);
    if (row.state === 'running' || row.startedAt !== null) return miss('interrupted');
    if (!matchesContext(row, context)) return miss('migration');
    if (now > row.scheduledAt - ADMISSION_REGISTER_LATEST_MS) return miss('too_late');
    if (!isRecord(body)) return miss('invalid_local_request');
    const clientInstanceId = String(body.client_instance_id);
    const reserveAt = computeAdmissionReserveAtMs(clientInstanceId, row.taskId, row.scheduledAt);
    this.#transitions.update(row, 'waiting_register', {
      ...clearedServerFields,
      protocolVersion: PROTOCOL_VERSION,
      reserveAt: Math.max(now, reserveAt),
    });
  }

  #step(row: AdmissionRow, context: AdmissionContext, now: number): void {
    const { inflight } = this.#transitions;
    if (inflight.has(row.id)) return;
    if (isRegistrationLate(row, now)) {
      this.#transitions.prepareLateRegistrationLocal(row, now, {}, false);
      return;
    }
    const isDue = (getRequestAt(row, now) ?? Infinity) <= now;
    if (!isDue || inflight.size >= MAX_INFLIGHT_REQUESTS) return;
    void this.#requests
      .performRequest(row, context)
      .catch((error: unknown) => {
        this.#deps.log.warn('Failed to apply a slot result', { error: errorMessage(error) });
      })
      .then(() => this.#stopped || this.#wakeCallback?.());
  }
}

export function earliestOf(instants: readonly (number | null)[]): number | null {
  const known = instants.filter((instant) => instant !== null);
  return known.length > 0 ? known.reduce((a, b) => Math.min(a, b)) : null;
}
