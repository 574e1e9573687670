import { randomUUID } from 'node:crypto';
import { parseSchedule } from '#shared/scheduled-tasks/schedule.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';
import type { TaskRow } from '../task-repository.ts';
import type { CronTrackingRepository } from './fact-store.ts';
import {
  type AdmissionFacts,
  cronTrackingId,
  type Fields,
  type HostConditions,
  type HostFact,
  type OccurrenceFact,
  type TrackingFactEvent,
} from './facts.ts';

interface Deps {
  store: CronTrackingRepository;
  /** Returns the fields that every event carries. */
  context: () => Fields & { client_instance_id: string };
  hostSessionId: string;
  now: () => number;
}

const maxEventBytes = 3600;
const maxSleeps = 50;
const planOnlyFields = [
  'schedule',
  'effective_at',
  'enabled',
  'deleted',
  'interval_anchor_at',
  'next_run_at',
];
const hostSources = ['startup', 'sleep', 'migration', 'interrupted', 'request_deadline'];

/** Records whether scheduled tasks run when they should: their plans, their occurrences and the host's state. */
export class CronTrackingService {
  readonly store: CronTrackingRepository;
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.store = deps.store;
    this.#deps = deps;
  }

  /** Records the task's plan. Returns true if the plan is new or has changed. */
  snapshot(task: TaskRow, reason: 'change' | 'creation' | 'baseline'): boolean {
    const known = this.#getPlan(task.id);
    const deleted = task.deletedAt !== null;
    const activeState = task.enabled ? 'enabled' : 'disabled';
    const planState = deleted ? 'deleted' : activeState;
    const isSameVersion = known?.schedule === task.schedule;
    if (isSameVersion && known.plan_state === planState) return false;
    const now = this.#deps.now();
    const schedule = parseSchedule(task.schedule);
    const plan = {
      task_id: task.id,
      schedule_version_id: isSameVersion
        ? known.schedule_version_id
        : cronTrackingId(task.schedule, now),
      schedule: task.schedule,
      schedule_timezone: (schedule?.kind === 'cron' && schedule.tz) || null,
      effective_at: now,
      plan_state: planState,
      interval_anchor_at: schedule?.kind === 'every' ? task.nextRunAt : null,
      measurement_start_at: known?.measurement_start_at ?? now,
      enabled: task.enabled,
      deleted,
      next_run_at: task.nextRunAt,
    };
    const event = this.event(
      CRON_EVENTS.SCHEDULE_SNAPSHOT,
      plan,
      `${reason}:${planState}:${now}`,
      now,
    );
    this.store.commit(`plan:${task.id}`, plan, event);
    return true;
  }

  /** Reports the plan again, for a receiver that has lost it. */
  replaySnapshot(task: TaskRow): void {
    if (this.snapshot(task, 'baseline')) return;
    const plan = this.#getPlan(task.id)!;
    const event = this.event(CRON_EVENTS.SCHEDULE_SNAPSHOT, plan, `replay:${randomUUID()}`);
    this.store.commit(`plan:${task.id}`, plan, event);
  }

  occurrenceId(taskId: string, ...instant: unknown[]): string {
    return cronTrackingId(this.#deps.context().client_instance_id, taskId, ...instant);
  }

  getOccurrence(occurrenceId: unknown): OccurrenceFact | undefined {
    return this.store.get(`occurrence:${String(occurrenceId)}`);
  }

  /** Returns the plan's fields that also describe its occurrences and runs. */
  getPlanFields(task: TaskRow): Fields {
    if (!this.#getPlan(task.id)) this.snapshot(task, 'baseline');
    const entries = Object.entries(this.#getPlan(task.id)!);
    return Object.fromEntries(entries.filter(([name]) => !planOnlyFields.includes(name)));
  }

  /** Announces an occurrence once, unless it precedes the measurement. */
  expected(task: TaskRow, scheduledAt: number): void {
    const id = this.occurrenceId(task.id, scheduledAt);
    const known = this.getOccurrence(id);
    if (!Number.isFinite(scheduledAt) || known?.expected) return;
    const plan = this.getPlanFields(task);
    if (scheduledAt < Number(plan.measurement_start_at)) return;
    const fields = {
      ...plan,
      scheduled_at: scheduledAt,
      scheduled_occurrence_id: id,
      scheduling_path: 'unknown',
      peak_shaving_result: 'unknown',
      peak_shaving_failure_reason: null,
      state: 'pending',
      is_final: false,
      wait_duration_ms: 0,
      wait_summary_status: 'complete',
      ...known?.fields,
    };
    const fact = { seq: 0, schedulingFinal: false, ...known, fields, expected: true };
    this.store.commit(
      `occurrence:${id}`,
      fact,
      this.event(CRON_EVENTS.OCCURRENCE_SUMMARY, fields, 'expected'),
    );
  }

  /** Records a period whose occurrences did not run. It emits nothing: the receiver rebuilds them from the plan. */
  gap(
    task: TaskRow,
    from: number,
    until: number,
    missedCount: number,
    capped: boolean,
    source: string,
  ): void {
    const plan = this.#getPlan(task.id);
    const id = this.occurrenceId(task.id, from, until);
    const gapFrom = Math.max(from, Number(plan?.measurement_start_at));
    if (!plan || until <= gapFrom || this.store.get(`gap:${id}`)) return;
    this.store.commit(`gap:${id}`, {
      ...plan,
      gap_id: id,
      gap_from: gapFrom,
      gap_until: until,
      detection_source: source,
      missed_count: gapFrom === from && !capped ? missedCount : null,
      count_capped: capped,
      reconstruction_required: true,
      attribution_status: 'unknown',
    });
  }

  /** Adds a step of the admission to its occurrence. Only a miss, a cancellation and their undoing are emitted. */
  admission(task: TaskRow, scheduledAt: number, facts: AdmissionFacts & { at: number }): void {
    const { operation, reason = null, at } = facts;
    this.expected(task, scheduledAt);
    const id = this.occurrenceId(task.id, scheduledAt);
    const known = this.getOccurrence(id);
    if (!known || !operation || (known.schedulingFinal && operation !== 'restored')) return;
    const isOver = operation === 'terminal' || operation === 'cancel';
    const fields: Fields = {
      ...known.fields,
      admission_id: facts.admissionId,
      server_occurrence_id: facts.serverOccurrenceId,
      request_id: facts.requestId,
      http_status: facts.httpStatus,
      ...describeAdmissionStep(known, facts),
    };
    if (operation === 'terminal') this.attributeHost(fields, scheduledAt, reason);
    const isReported = isOver || operation === 'restored';
    const seq = known.seq + Number(isReported);
    const blockingReason = operation === 'blocked' ? facts.reason : known.blockingReason;
    const fact = {
      ...known,
      fields,
      seq,
      blockingReason,
      schedulingFinal: isOver || operation === 'dispatch',
    };
    const event = this.event(
      CRON_EVENTS.OCCURRENCE_SUMMARY,
      { ...fields, state_seq: seq },
      `admission:${seq}`,
      at,
    );
    this.store.commit(`occurrence:${id}`, fact, isReported ? event : undefined);
  }

  /** Adds to `fields` what is known about why the host could not run something at `at`. */
  attributeHost(fields: Fields, at: number, source: string | null): void {
    const sleep = this.#getHost().sleeps.find(({ from, until }) => from <= at && at <= until);
    if (sleep) {
      Object.assign(fields, sleep.conditions, {
        root_cause: 'system_sleep',
        reason_code: explainSleep(sleep.conditions),
        attribution_status: 'confirmed',
        evidence_source: 'suspend_resume',
        evidence_interval_id: cronTrackingId('sleep', sleep.from, sleep.until),
      });
    } else if (hostSources.includes(source ?? '')) {
      Object.assign(fields, {
        reason_code: 'host_unavailable_unknown',
        attribution_status: 'unknown',
      });
    }
  }

  /** Reports the host's state if it has changed. `asleepSince` also records a sleep that has just ended. */
  host(
    reason: string,
    conditions: HostConditions,
    options: { force?: boolean; asleepSince?: number } = {},
  ): void {
    const { force, asleepSince } = options;
    const { hostSessionId, now } = this.#deps;
    const known = this.#getHost();
    const reported = JSON.stringify(conditions);
    if (!force && asleepSince === undefined && known.reported === reported) return;
    const sleep =
      asleepSince === undefined ? [] : [{ from: asleepSince, until: now(), conditions }];
    const fields = { ...conditions, host_session_id: hostSessionId, host_state: reason };
    const event = this.event(CRON_EVENTS.HOST_STATE, fields, `${reason}:${now()}`);
    this.store.commit(
      'host',
      { reported, sleeps: [...known.sleeps, ...sleep].slice(-maxSleeps) },
      event,
    );
  }

  event(
    type: string,
    fields: Fields,
    discriminator: string,
    at = this.#deps.now(),
  ): TrackingFactEvent {
    const { hostSessionId, now } = this.#deps;
    const context = this.#deps.context();
    const subject = fields.scheduled_occurrence_id ?? fields.task_id ?? hostSessionId;
    const event = {
      ...context,
      ...fields,
      event_type: type,
      schema_v: 2,
      event_id: cronTrackingId(type, context.client_instance_id, subject, discriminator),
      occurred_at: at,
      timestamp: at,
      observed_at: now(),
      classification_v: 1,
      delivery_quality: 'best_effort',
    };
    const fits = Buffer.byteLength(JSON.stringify(event)) <= maxEventBytes;
    if (fits || typeof fields.schedule !== 'string') return event;
    return {
      ...event,
      schedule: null,
      plan_state: 'unknown',
      schedule_snapshot_status: 'partial',
      reconstruction_required: true,
      reason_code: 'plan_payload_too_large',
    };
  }

  #getPlan(taskId: string): Fields | undefined {
    return this.store.get(`plan:${taskId}`);
  }

  #getHost(): HostFact {
    return this.store.get<HostFact>('host') ?? { sleeps: [] };
  }
}

/** "Peak shaving" is the receiver's name for the slot service, which spreads runs at popular times. */
function describeAdmissionStep(
  known: OccurrenceFact,
  { operation, state, reason, at }: AdmissionFacts,
): Fields {
  const hasAsked = known.fields.peak_shaving_triggered === true;
  if (operation === 'attempted') {
    return hasAsked ? {} : { peak_shaving_triggered: true, peak_shaving_triggered_at: at };
  }
  if (operation === 'restored') return { state: 'pending', is_final: false, reason_code: null };
  if (operation === 'blocked') return { peak_shaving_failure_reason: reason };
  if (operation !== 'dispatch') {
    const end = { is_final: true, scheduling_ended_at: at, attribution_status: 'confirmed' };
    return { ...end, state, reason_code: reason };
  }
  const isGranted = state === 'granted';
  const localResult = hasAsked ? 'failed' : 'not_triggered';
  return {
    scheduling_path: isGranted ? 'server' : 'local',
    scheduling_ended_at: at,
    dispatch_source: state,
    peak_shaving_triggered: hasAsked,
    peak_shaving_result: isGranted ? 'success' : localResult,
    peak_shaving_failure_reason:
      hasAsked && !isGranted ? (known.blockingReason ?? 'availability_error') : null,
  };
}

function explainSleep(conditions: HostConditions): string {
  const { prevent_sleep_enabled: isEnabled, prevent_sleep_active: isActive } = conditions;
  if (isEnabled === false) return 'sleep_prevention_disabled';
  if (conditions.prevent_sleep_capability === 'unsupported') return 'sleep_prevention_unsupported';
  if (isEnabled === null || isActive === null) return 'sleep_context_unknown';
  return isActive ? 'sleep_despite_prevention' : 'sleep_prevention_inactive';
}
