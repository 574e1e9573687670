import type { scheduledTaskAdmissions } from '#main/lib/data/scheduled-tasks/schema.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { type MissReason, STORED_MISS_REASONS } from '#shared/scheduled-tasks/records.ts';

export type AdmissionRow = typeof scheduledTaskAdmissions.$inferSelect;
export type AdmissionState = AdmissionRow['state'];
export type AdmissionFields = Partial<Omit<AdmissionRow, 'id' | 'state' | 'operationVersion'>>;

/** The account and back end under which occurrences register. */
export interface AdmissionContext {
  accountId: string;
  environmentKey: string;
}

export const PROTOCOL_VERSION = 2;
/** An occurrence that has not started to register this long before its time runs from the local timer. */
export const ADMISSION_REGISTER_LATEST_MS = 3 * 60_000;
/** Occurrences get their records this long in advance. */
export const MATERIALIZE_HORIZON_MS = 15 * 60_000;
export const MAX_MATERIALIZED_OCCURRENCES_PER_TASK = 64;
export const MAX_INFLIGHT_REQUESTS = 4;
export const IDENTITY_RECHECK_MS = 5000;

const reserveSpreadMs = 8 * 60_000;
/** Shorter than the shortest interval, so that a fallback never overtakes the next occurrence. */
const fallbackSpreadMs = 10_000;

export const CANCELLABLE_STATES: readonly AdmissionState[] = [
  'local_initial_wait',
  'waiting_register',
  'registering',
  'queued',
  'granted',
  'requeueing',
  'local_granted',
];

export const clearedWaitFields = {
  nextPollAt: null,
  nextRetryAt: null,
  waitingPrevious: false,
  fallbackEligible: false,
} as const;

export const clearedServerFields = {
  ...clearedWaitFields,
  occurrenceId: null,
  executeAt: null,
  executeAtRaw: null,
  expiresAt: null,
  expiresAtRaw: null,
  clockOffsetMs: null,
  requestStartedAt: null,
  requestId: null,
  lastHttpStatus: null,
  lastErrorCode: null,
  projectedAt: null,
  retryCount: 0,
} as const;

export function isWaiting({ state }: AdmissionRow): boolean {
  return CANCELLABLE_STATES.includes(state);
}

/** Returns whether the occurrence has run, is running or has been recorded as missed. */
export function isAccountedFor(row: AdmissionRow | undefined): boolean {
  return row?.state === 'running' || row?.state === 'completed' || row?.state === 'missed';
}

export function matchesContext(row: AdmissionRow, context: AdmissionContext): boolean {
  return row.accountId === context.accountId && row.environmentKey === context.environmentKey;
}

/** Returns whether the record waits to send its first request. */
export function isUnregistered({ state, occurrenceId, requestStartedAt }: AdmissionRow): boolean {
  const isRegistering = state === 'waiting_register' || state === 'registering';
  return isRegistering && occurrenceId === null && requestStartedAt === null;
}

/** Returns when, on our clock, the occurrence may run, or null while it waits for the server. */
export function getExecutionTargetAt(row: AdmissionRow): number | null {
  if (!isWaiting(row)) return null;
  if (row.state === 'local_initial_wait') return row.scheduledAt;
  if (row.state === 'granted' && row.executeAt !== null) {
    // The user reads the schedule on this computer's clock, so a run never starts before that time.
    return Math.max(row.scheduledAt, row.executeAt - (row.clockOffsetMs ?? 0));
  }
  const isFallback = row.state === 'local_granted' || row.fallbackEligible;
  return isFallback ? (row.fallbackAt ?? row.scheduledAt) : null;
}

/** Returns when the record's next request is due, or null if it needs none. */
export function getRequestAt(row: AdmissionRow, now: number): number | null {
  if (row.state === 'waiting_register') return row.nextRetryAt ?? row.reserveAt ?? now;
  if (row.state === 'queued') return row.nextRetryAt ?? row.nextPollAt ?? now;
  const isRequesting = row.state === 'registering' || row.state === 'requeueing';
  return isRequesting ? (row.nextRetryAt ?? now) : null;
}

export function isRegistrationLate(row: AdmissionRow, now: number): boolean {
  const latest = row.scheduledAt - ADMISSION_REGISTER_LATEST_MS;
  return isUnregistered(row) && now + (row.clockOffsetMs ?? 0) > latest;
}

/** Returns when to register. Installations get different times for one occurrence, which spreads the load. */
export function computeAdmissionReserveAtMs(
  clientInstanceId: string,
  taskId: string,
  scheduledAt: number,
): number {
  const lead = 60_000 + spread(reserveSpreadMs, 'reserve', clientInstanceId, taskId, scheduledAt);
  return scheduledAt - ADMISSION_REGISTER_LATEST_MS - lead;
}

/** Returns when to run if the server is unreachable. */
export function computeAdmissionFallbackAtMs(
  clientInstanceId: string,
  taskId: string,
  scheduledAt: number,
): number {
  return scheduledAt + spread(fallbackSpreadMs, 'fallback', clientInstanceId, taskId, scheduledAt);
}

const reasonsByStatus: Readonly<Record<number, MissReason>> = {
  400: 'invalid_request',
  401: 'authentication_failed',
  402: 'account_policy_rejected',
  403: 'authentication_failed',
  404: 'occurrence_not_found',
  413: 'request_too_large',
};

/** Returns whether the server's answer rules the occurrence out, as opposed to asking for a retry. */
export function isTerminalStatus(httpStatus: number): boolean {
  return httpStatus in reasonsByStatus;
}

export function storedMissReason(
  row: Pick<AdmissionRow, 'lastErrorCode' | 'lastHttpStatus'>,
): MissReason {
  return (
    STORED_MISS_REASONS.find((reason) => reason === row.lastErrorCode) ??
    reasonsByStatus[row.lastHttpStatus ?? 0] ??
    (row.lastErrorCode === 'too_late' ? 'too_late' : 'unknown_client_error')
  );
}

function spread(range: number, ...parts: (string | number)[]): number {
  return Number.parseInt(sha256Hex(JSON.stringify(parts)).slice(0, 8), 16) % range;
}
