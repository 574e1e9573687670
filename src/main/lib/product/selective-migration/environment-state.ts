import { randomUUID } from 'node:crypto';
import type { SelectiveDatabaseBackup, SelectiveMigrationPlan } from './plan-records.ts';

export type SelectiveEnvironmentStatus =
  | 'pending'
  | 'preparing'
  | 'failed'
  | 'cancelled'
  | 'isolated';

/** The same as outsiders see it. */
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
  /** Whoever delivers the events keeps that elsewhere. */
  submittedAt: null;
  accountRef: string | null;
  populationStatus: PopulationStatus;
  attemptResult: AttemptResult;
  failureStage?: string;
  initiatorUid?: string;
  /** How much there is to move, where the producer of the event knows it. */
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
  /** Another one for each generation of the data that attempts work on. */
  sourceId: string;
  revision: number;
  status: SelectiveEnvironmentStatus;
  /** Of the current or last attempt, or of the active environment. */
  jobId: string | null;
  attemptResult: AttemptResult;
  attemptFailureReason?: string;
  confirmedPlan?: { digest: string; plan: SelectiveMigrationPlan };
  databaseBackup?: SelectiveDatabaseBackup;
  /** The shared database has been converted; there is no way back to before the attempt. */
  databaseCommitted: boolean;
  isolatedReadyAt: number | null;
  attemptAccountRef: string | null;
  observedAccountRef: string | null;
  observedAt: number | null;
  observedStatus: PopulationStatus | null;
  updatedAt: number;
  /** Every event since the process started, the oldest first. */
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

/** The state with one more event that describes it. */
export function withEvent(
  state: SelectiveEnvironmentState,
  kind: SelectiveEventKind,
  facts: Partial<SelectiveEnvironmentEvent> = {},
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
    ...facts,
  };
  return { ...state, outbox: [...state.outbox, event] };
}
