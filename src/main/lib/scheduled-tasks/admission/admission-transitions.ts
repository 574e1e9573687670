import type { CategoryLogger } from '#shared/logger.ts';
import type { MissReason } from '#shared/scheduled-tasks/records.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';
import type { AdmissionFacts } from '../tracking/facts.ts';
import {
  type AdmissionContext,
  type AdmissionFields,
  type AdmissionRow,
  type AdmissionState,
  clearedWaitFields,
  isAccountedFor,
  matchesContext,
  PROTOCOL_VERSION,
} from './admission-record.ts';
import type { ScheduledTaskAdmissionRepository } from './admission-repository.ts';

export interface AdmissionTransitionsDeps {
  repository: ScheduledTaskAdmissionRepository;
  recordAdmission: (row: AdmissionRow, facts: AdmissionFacts) => void;
  track: (event: { event_type: string; [field: string]: unknown }) => void;
  log: CategoryLogger;
}

const restoredStates: readonly AdmissionState[] = [
  'queued',
  'waiting_register',
  'local_initial_wait',
];

/** Moves admission records between states, reports each move, and aborts the requests that a move outdates. */
export class AdmissionTransitions {
  /** Holds the request in flight of each record. */
  readonly inflight = new Map<string, AbortController>();
  readonly #deps: AdmissionTransitionsDeps;

  constructor(deps: AdmissionTransitionsDeps) {
    this.#deps = deps;
  }

  abortRequest({ id }: Pick<AdmissionRow, 'id'>): void {
    this.inflight.get(id)?.abort();
    this.inflight.delete(id);
  }

  /** Returns the changed record, or undefined if another writer came first. */
  update(
    row: AdmissionRow,
    to: AdmissionState,
    fields: AdmissionFields = {},
  ): AdmissionRow | undefined {
    const { repository, recordAdmission } = this.#deps;
    const guards = { operationVersion: row.operationVersion, notStarted: true };
    if (!repository.updateState(row.id, [row.state], to, fields, guards)) return undefined;
    const changed = repository.findById(row.id)!;
    const isNewFallback = changed.fallbackEligible && !row.fallbackEligible;
    if (to !== row.state || isNewFallback) this.recordTransition(row, changed);
    const isRestored = row.state === 'cancelled' && restoredStates.includes(to);
    recordAdmission(changed, { state: to, ...(isRestored && { operation: 'restored' }) });
    return changed;
  }

  /** Ends a record as missed. It stays unprojected until the engine has written it to the run log. */
  finishMissed(row: AdmissionRow, reason: MissReason, fields: AdmissionFields = {}): boolean {
    const { repository, recordAdmission } = this.#deps;
    const changes = { ...fields, ...clearedWaitFields, lastErrorCode: reason };
    const guards = { operationVersion: row.operationVersion };
    if (!repository.updateState(row.id, [row.state], 'missed', changes, guards)) return false;
    this.abortRequest(row);
    const missed = repository.findById(row.id)!;
    this.recordTransition(row, missed);
    recordAdmission(missed, { operation: 'terminal', state: 'missed', reason });
    return true;
  }

  /** Puts the occurrence on the local timer, unless it is there already or is over. */
  activateLocalStrategyWait(
    row: AdmissionRow,
    context: AdmissionContext | undefined,
  ): AdmissionRow {
    const { repository, log } = this.#deps;
    const isLocal = row.state === 'local_initial_wait' && row.localInitial;
    const isSettled = isLocal && (!context || matchesContext(row, context));
    if (isSettled || isAccountedFor(row) || row.startedAt !== null) return row;
    this.abortRequest(row);
    const { id, operationVersion, taskId, scheduledAt } = row;
    const { accountId, environmentKey } = context ?? row;
    if (repository.activateLocalForStrategy(id, operationVersion, accountId, environmentKey)) {
      log.info('Scheduled task occurrence switched to local timer', { taskId, scheduledAt });
    }
    return repository.findById(id) ?? row;
  }

  /** Runs an occurrence locally that is too near to register. `blocked` means that the server said so. */
  prepareLateRegistrationLocal(
    row: AdmissionRow,
    now: number,
    fields: Pick<AdmissionFields, 'requestId' | 'lastHttpStatus'>,
    blocked: boolean,
  ): void {
    const { repository, recordAdmission } = this.#deps;
    if (row.occurrenceId !== null || row.startedAt !== null) return;
    if (now > row.scheduledAt) return void this.finishMissed(row, 'too_late', fields);
    if (!repository.activateLocalInitialForLateRegistration(row, now, blocked, fields)) return;
    const local = repository.findById(row.id)!;
    const refusal = blocked && ({ operation: 'blocked', reason: 'too_late' } as const);
    recordAdmission(local, { state: local.state, ...refusal });
    this.recordTransition(row, { ...local, lastErrorCode: 'too_late' });
  }

  /** Reports a move after the current work, so that telemetry never delays or fails it. */
  recordTransition(from: AdmissionRow, to: AdmissionRow): void {
    const { track, log } = this.#deps;
    const isLocalGrant = from.state === 'local_granted' || to.state === 'local_granted';
    const localSource = to.localInitial ? 'local_initial' : 'scheduler';
    const fields = {
      task_id: to.taskId,
      scheduled_at: to.scheduledAt,
      protocol_version: PROTOCOL_VERSION,
      from_state: from.state,
      to_state: to.state,
      source: isLocalGrant ? 'local_grant' : localSource,
      occurrence_id: to.occurrenceId,
      request_id: to.requestId,
      http_status: to.lastHttpStatus,
      error_code: to.lastErrorCode,
      fallback_eligible: to.fallbackEligible,
    };
    queueMicrotask(() => {
      track({ event_type: CRON_EVENTS.ADMISSION_TRANSITION, ...fields });
      log.info('Scheduled task admission transitioned', fields);
    });
  }
}
