import { randomUUID } from 'node:crypto';
import type { SelectiveDatabaseBackup, SelectiveMigrationPlan } from './plan-records.ts';

export type SelectiveEnvironmentStatus =
  | 'pending'
  | 'preparing'
  | 'failed'
  | 'cancelled'
  | 'isolated';

/** The coarser status that telemetry reports. */
export type PopulationStatus = 'pending' | 'in_progress' | 'activated' | 'succeeded';

type AttemptResult = 'succeeded' | 'failed' | 'cancelled' | null;

export type SelectiveEventKind =
  | 'pending_detected'
  | 'attempt_accepted'
  | 'attempt_started'
  | 'attempt_cancelled'
  | 'attempt_failed'
  | 'isolated_activated'
  | 'isolated_ready'
  | 'status_observed';

export interface SelectiveEnvironmentEvent {
  id: string;
  kind: SelectiveEventKind;
  at: number;
  sourceId: string;
  jobId: string | null;
  revision: number;
  reason: string | null;
  /** Always null: the telemetry store records submissions. */
  submittedAt: null;
  accountRef: string | null;
  populationStatus: PopulationStatus;
  attemptResult: AttemptResult;
  failureStage?: string;
  initiatorUid?: string;
  /** The size of the migration, if the event's producer knows it. */
  metrics?: SelectiveMigrationMetrics;
}

export interface SelectiveMigrationMetrics {
  step?: string;
  durationMs?: number;
  chatCount?: number;
  taskCount?: number;
  identityCount?: number;
  fileCount?: number;
  sourceBytes?: number;
  requiredBytes?: number;
  availableBytes?: number;
}

export interface SelectiveEnvironmentState {
  /** Identifies the source data. It changes when a committed attempt has altered that data. */
  sourceId: string;
  revision: number;
  status: SelectiveEnvironmentStatus;
  /** The job of the current or last attempt, or of the active environment. */
  jobId: string | null;
  attemptResult: AttemptResult;
  attemptFailureReason?: string;
  confirmedPlan?: { digest: string; plan: SelectiveMigrationPlan };
  databaseBackup?: SelectiveDatabaseBackup;
  /** Whether the shared database has been converted. The attempt cannot be undone after that. */
  databaseCommitted: boolean;
  isolatedReadyAt: number | null;
  attemptAccountRef: string | null;
  observedAccountRef: string | null;
  observedAt: number | null;
  observedStatus: PopulationStatus | null;
  updatedAt: number;
  /** All events since the process started, oldest first. */
  outbox: SelectiveEnvironmentEvent[];
}

export function populationStatusOf({
  status,
  isolatedReadyAt,
}: Pick<SelectiveEnvironmentState, 'status' | 'isolatedReadyAt'>): PopulationStatus {
  if (status === 'preparing') return 'in_progress';
  if (status !== 'isolated') return 'pending';
  return isolatedReadyAt === null ? 'activated' : 'succeeded';
}

export function initialState(activeJobId: string | null): SelectiveEnvironmentState {
  const isActive = activeJobId !== null;
  return {
    sourceId: randomUUID(),
    revision: 0,
    status: isActive ? 'isolated' : 'pending',
    jobId: activeJobId,
    attemptResult: isActive ? 'succeeded' : null,
    databaseCommitted: isActive,
    isolatedReadyAt: null,
    attemptAccountRef: null,
    observedAccountRef: null,
    observedAt: null,
    observedStatus: null,
    updatedAt: Date.now(),
    outbox: [],
  };
}

/** Returns a copy of the state with an event appended to its outbox. */
export function withEvent(
  state: SelectiveEnvironmentState,
  kind: SelectiveEventKind,
  fields: Partial<SelectiveEnvironmentEvent> = {},
): SelectiveEnvironmentState {
  const event: SelectiveEnvironmentEvent = {
    id: randomUUID(),
    kind,
    at: Date.now(),
    sourceId: state.sourceId,
    jobId: state.jobId,
    revision: state.revision,
    reason: null,
    submittedAt: null,
    accountRef: state.jobId === null ? state.observedAccountRef : state.attemptAccountRef,
    populationStatus: populationStatusOf(state),
    attemptResult: state.attemptResult,
    ...fields,
  };
  return { ...state, outbox: [...state.outbox, event] };
}
