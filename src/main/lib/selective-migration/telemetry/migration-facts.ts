import { createHash } from 'node:crypto';
import type { SelectiveEnvironmentEvent, SelectiveEnvironmentState } from '../environment-state.ts';
import { migrationOccurrenceContext } from './occurrence-context.ts';
import {
  SelectiveMigrationTelemetryStore,
  type SelectiveMigrationFact,
} from './telemetry-store.ts';

type Fields = Record<string, string | number | boolean | null | undefined>;

const TELEMETRY_SCHEMA = 4;
const startKinds = ['attempt_accepted', 'attempt_started'];
const terminalKinds = [
  'isolated_activated',
  'isolated_ready',
  'attempt_failed',
  'attempt_cancelled',
];
const scaleKeys = [
  'chat_count',
  'task_count',
  'identity_count',
  'file_count',
  'source_bytes',
  'size_basis',
] as const;

/** Stores a fact for each event that a commit added to the outbox. Never throws. */
export function captureMigrationEvents(
  userData: string,
  state: Pick<SelectiveEnvironmentState, 'sourceId' | 'outbox'>,
  previousIds: ReadonlySet<string>,
): void {
  const store = new SelectiveMigrationTelemetryStore(userData);
  const missing = state.outbox.filter(({ id }) => !previousIds.has(id) && !store.read(id));
  const retained = missing.some(({ jobId }) => jobId !== null) ? store.events() : [];
  const skipped = new Set(
    state.outbox.filter((event) => !missing.includes(event)).map(({ id }) => id),
  );
  for (const fields of migrationFacts(state, retained, skipped, (id) => store.read(id))) {
    const fact = store.record(fields);
    // Later events of the same commit build on this fact.
    if (fact) retained.push(fact);
  }
}

/** Yields a fact for each new outbox event. The caller may append to `retained` while it consumes them. */
function* migrationFacts(
  state: Pick<SelectiveEnvironmentState, 'sourceId' | 'outbox'>,
  retained: readonly SelectiveMigrationFact[],
  previousIds: ReadonlySet<string>,
  readInventory: (id: string) => SelectiveMigrationFact | null,
): Generator<Fields> {
  const retainedIds = new Set(retained.map((fact) => fact.migration_event_id));
  for (const event of state.outbox) {
    if (previousIds.has(event.id) || retainedIds.has(event.id)) continue;
    yield createFact(event, state, retained, readInventory);
  }
}

/** Records the size of the source data, once per job. `files` is left out where nobody has counted them. */
export function recordMigrationInventory(
  userData: string,
  state: Pick<SelectiveEnvironmentState, 'sourceId' | 'jobId' | 'attemptAccountRef'>,
  inventory: {
    chats: readonly unknown[];
    tasks: readonly unknown[];
    targetIdentities: readonly unknown[];
  },
  files?: readonly { bytes: number }[],
): void {
  const { jobId, sourceId, attemptAccountRef } = state;
  if (!jobId) return;
  new SelectiveMigrationTelemetryStore(userData).record({
    ...migrationOccurrenceContext(),
    telemetry_schema: TELEMETRY_SCHEMA,
    migration_protocol: 2,
    migration_event_id: inventoryEventId(sourceId, jobId),
    event_time: Date.now(),
    flow_type: 'migration',
    outcome: 'source_inventory_completed',
    source_id: sourceId,
    job_id: jobId,
    attempt_id: jobId,
    ...accountFields(attemptAccountRef),
    chat_count: inventory.chats.length,
    task_count: inventory.tasks.length,
    identity_count: inventory.targetIdentities.length,
    file_count: files?.length,
    source_bytes: files?.reduce((total, { bytes }) => total + bytes, 0),
    size_basis: 'source_inventory',
  });
}

/** Returns a name-based UUID, so that each job has exactly one inventory fact. */
export function inventoryEventId(sourceId: string, jobId: string): string {
  const digest = createHash('sha256').update(`migration-inventory:${sourceId}:${jobId}`).digest();
  digest[6] = (digest[6]! & 0x0f) | 0x80;
  digest[8] = (digest[8]! & 0x3f) | 0x80;
  const hex = digest.toString('hex');
  const ends = [0, 8, 12, 16, 20, 32];
  return ends
    .slice(1)
    .map((end, index) => hex.slice(ends[index], end))
    .join('-');
}

/**
 * Builds an event's fact and adds the attempt's number, durations and size. The attempt may have started in an
 * earlier process, of which only the stored facts remain.
 */
function createFact(
  event: SelectiveEnvironmentEvent,
  { sourceId, outbox }: Pick<SelectiveEnvironmentState, 'sourceId' | 'outbox'>,
  retained: readonly SelectiveMigrationFact[],
  readInventory: (id: string) => SelectiveMigrationFact | null,
): Fields {
  const { jobId, kind } = event;
  const attempt = outbox.filter((other) => other.jobId === jobId);
  const saved = retained.filter((fact) => fact.flow_type === 'migration' && fact.job_id === jobId);
  const savedAs = (outcome: string) => saved.find((fact) => fact.outcome === outcome);
  const start = attempt.find((other) => startKinds.includes(other.kind));
  const savedStart = savedAs('attempt_accepted') ?? savedAs('attempt_started');
  const startedAt = start?.at ?? numberOf(savedStart?.event_time);
  const activatedAt =
    attempt.find((other) => other.kind === 'isolated_activated')?.at ??
    numberOf(savedAs('isolated_activated')?.event_time);
  const attemptNo = numberOf(savedStart?.attempt_no) ?? nextAttemptNo(event, retained);
  const isTerminal = terminalKinds.includes(kind);
  const origin = start ? undefined : savedStart;
  const source = typeof origin?.source_id === 'string' ? origin.source_id : sourceId;
  const inventory = isTerminal && jobId ? readInventory(inventoryEventId(source, jobId)) : null;
  return {
    ...migrationEventFields(event),
    ...migrationOccurrenceContext(),
    ...(origin && {
      source_id: textOf(origin.source_id),
      ...accountFields(event.accountRef ?? textOf(origin.migration_account_ref) ?? null),
    }),
    ...(attemptNo !== undefined && {
      attempt_no: attemptNo,
      retry_count: attemptNo - 1,
      retry_basis: 'retained_telemetry',
    }),
    ...durationFields(event, startedAt, activatedAt),
    ...(isTerminal && scaleOf(attempt, saved)),
    ...(inventory && Object.fromEntries(scaleKeys.map((key) => [key, inventory[key]]))),
  };
}

function migrationEventFields(event: SelectiveEnvironmentEvent): Fields {
  const { jobId, metrics } = event;
  return {
    migration_event_id: event.id,
    event_time: event.at,
    migration_protocol: 2,
    telemetry_schema: TELEMETRY_SCHEMA,
    flow_type: 'migration',
    source_id: event.sourceId,
    job_id: jobId,
    attempt_id: jobId,
    state_revision: event.revision,
    outcome: event.kind,
    reason: event.reason,
    ...accountFields(event.accountRef),
    environment_status: event.populationStatus,
    attempt_result: event.attemptResult,
    failure_stage: event.failureStage ?? null,
    user_id: event.kind === 'attempt_failed' ? event.initiatorUid : undefined,
    ...(metrics && {
      step: metrics.step,
      duration_ms: metrics.durationMs,
      required_bytes: metrics.requiredBytes,
      available_bytes: metrics.availableBytes,
      ...scaleFields(metrics),
    }),
  };
}

function accountFields(accountRef: string | null): Fields {
  return {
    migration_account_ref: accountRef,
    account_attribution: accountRef ? 'known' : 'unknown',
  };
}

/** Returns the number of an attempt that starts with this event. Attempts are counted across all jobs. */
function nextAttemptNo(
  { kind, jobId }: SelectiveEnvironmentEvent,
  retained: readonly SelectiveMigrationFact[],
): number | undefined {
  if (!startKinds.includes(kind)) return undefined;
  const earlier = retained.filter(
    (fact) => fact.flow_type === 'migration' && fact.job_id !== jobId,
  );
  return 1 + Math.max(0, ...earlier.map((fact) => numberOf(fact.attempt_no) ?? 0));
}

function durationFields(
  { kind, at }: SelectiveEnvironmentEvent,
  start?: number,
  activated?: number,
) {
  switch (kind) {
    case 'isolated_activated':
      return { migration_duration_ms: between(start, at) };
    case 'isolated_ready':
      return {
        ready_duration_ms: between(start, at),
        migration_duration_ms: between(start, activated),
        activation_to_ready_ms: between(activated, at),
      };
    case 'attempt_failed':
    case 'attempt_cancelled':
      return { attempt_duration_ms: between(start, at) };
    case 'status_observed':
    case 'pending_detected':
    case 'attempt_accepted':
    case 'attempt_started':
      return {};
  }
}

/** Returns undefined if either time is unknown or the clock was set back in between. */
function between(start: number | undefined, end: number | undefined): number | undefined {
  return start === undefined || end === undefined || end < start ? undefined : end - start;
}

function scaleOf(
  attempt: readonly SelectiveEnvironmentEvent[],
  saved: readonly SelectiveMigrationFact[],
): Fields {
  const measured = attempt.findLast(({ metrics }) => metrics?.identityCount !== undefined);
  if (measured?.metrics) return scaleFields(measured.metrics);
  const known = saved.findLast((fact) => fact.size_basis === 'source_inventory');
  return Object.fromEntries(scaleKeys.map((key) => [key, known?.[key]]));
}

function scaleFields(metrics: NonNullable<SelectiveEnvironmentEvent['metrics']>): Fields {
  return {
    chat_count: metrics.chatCount,
    task_count: metrics.taskCount,
    identity_count: metrics.identityCount,
    file_count: metrics.fileCount,
    source_bytes: metrics.sourceBytes,
    size_basis: 'source_inventory',
  };
}

function numberOf(value: unknown): number | undefined {
  return typeof value === 'number' ? value : undefined;
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}
