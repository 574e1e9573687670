import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import type { RunTrigger } from '#shared/scheduled-tasks/records.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';
import type { TaskRow } from '../task-repository.ts';
import {
  cronTrackingId,
  type Fields,
  type RunFact,
  type RunOutcome,
  type WaitSegment,
} from './facts.ts';
import type { CronTrackingService } from './tracking-service.ts';

export interface RunStart {
  runId: string;
  trigger: RunTrigger;
  scheduledAt: number | null;
  runAt: number;
}

const MAX_WAIT_SEGMENTS = 64;
const schedulingFields = [
  'scheduling_path',
  'peak_shaving_result',
  'peak_shaving_failure_reason',
  'peak_shaving_triggered',
  'peak_shaving_triggered_at',
  'scheduling_ended_at',
  'dispatch_source',
  'admission_id',
  'server_occurrence_id',
  'request_id',
  'http_status',
];
const terminalOutcomes: Partial<Record<AgentTurnEvent['type'], [RunOutcome, string]>> = {
  'turn.completed': ['success', 'completed'],
  'turn.failed': ['failed', 'agent_error'],
  'turn.cancelled': ['cancelled', 'user_cancelled'],
};

/** Records the course of one run: its preparation, its waits for the user and its outcome. */
export class RunTracking {
  readonly #service: CronTrackingService;
  readonly #run: RunFact;

  constructor(service: CronTrackingService, run: RunFact) {
    this.#service = service;
    this.#run = run;
  }

  static beginRun(service: CronTrackingService, task: TaskRow, start: RunStart): RunTracking {
    const { runId, trigger, scheduledAt, runAt } = start;
    const fields = {
      ...service.getPlanFields(task),
      run_id: runId,
      trigger,
      state: 'preparing',
      ...(scheduledAt === null
        ? restoreManualOccurrence(service.occurrenceId(task.id, 'manual', runId), runAt)
        : {
            scheduled_at: scheduledAt,
            scheduled_occurrence_id: service.occurrenceId(task.id, scheduledAt),
          }),
    };
    const run = new RunTracking(service, {
      id: runId,
      fields,
      startedAt: null,
      waits: [],
      partial: false,
      seq: 0,
    });
    run.#save();
    return run;
  }

  /** Closes the runs that an earlier process left without an outcome. */
  static recoverRuns(service: CronTrackingService, now: number): void {
    for (const run of service.store.list<RunFact>('run')) {
      if (!run.outcome) new RunTracking(service, run).settled(now, 'interrupted');
    }
  }

  bindRun(chatId: string, subChatId: string): void {
    Object.assign(this.#run.fields, { chat_id: chatId, sub_chat_id: subChatId });
    this.#save();
  }

  preparation(step: string): void {
    Object.assign(this.#run.fields, { stage: 'preparation', preparation_step: step });
    this.#save();
  }

  observe({ type }: AgentTurnEvent, at: number): void {
    const run = this.#run;
    const [outcome, reason = 'unknown'] = terminalOutcomes[type] ?? [];
    if (type === 'turn.started' && run.startedAt === null) {
      run.startedAt = at;
      run.fields.started_at ??= at;
      this.#runEvent({ state: 'running', stage: 'execution', is_final: false }, at);
    } else if (outcome && run.startedAt === null) {
      run.pendingTerminal = { outcome, reason };
      this.#save();
    } else if (outcome && !this.#isFinished) this.finishRun(outcome, reason, at);
  }

  /** Gives a run that has no outcome yet its last event. */
  settled(at: number, reason = 'unknown'): void {
    const run = this.#run;
    if (this.#isFinished) return;
    if (run.startedAt !== null) return this.finishRun('unknown', 'missing_terminal', at);
    const pending =
      run.pendingTerminal?.outcome === 'cancelled' ? 'user_cancelled' : run.pendingTerminal?.reason;
    const reasonCode = run.fields.reason_code ?? pending ?? reason;
    run.outcome = 'unknown';
    const attribution = reasonCode === 'unknown' ? 'unknown' : 'confirmed';
    const end = { state: 'not_started', stage: 'preparation', outcome: 'unknown', is_final: true };
    this.#runEvent({ ...end, reason_code: reasonCode, attribution_status: attribution }, at);
  }

  finishRun(outcome: RunOutcome, reason: string, at: number): void {
    const run = this.#run;
    const isKnown = outcome !== 'unknown';
    run.outcome = outcome;
    if (isKnown) {
      run.fields.ended_at = at;
      for (const { active, requestId } of run.waits) {
        if (active) this.exitWait(requestId, 'run_ended', 'run', at);
      }
    }
    const fields = {
      state: outcome,
      outcome,
      is_final: isKnown,
      reason_code: reason,
      attribution_status: isKnown && reason !== 'unknown' ? 'confirmed' : 'unknown',
      duration_ms: isKnown && run.startedAt !== null ? Math.max(0, at - run.startedAt) : null,
    };
    this.#runEvent({ ...fields, stage: 'execution', ...waitSummary(run) }, at);
  }

  enterWait(requestId: string, kind: string, at: number): void {
    const run = this.#run;
    const earlier = run.waits.filter((wait) => wait.requestId === requestId);
    if (earlier.some(({ active }) => active)) return;
    if (
      run.waits.length >= MAX_WAIT_SEGMENTS ||
      earlier.some(({ startedAt }) => startedAt === null)
    ) {
      run.partial = true;
      return this.#save();
    }
    if (earlier.length > 0) return;
    const id = cronTrackingId(run.id, requestId, run.waits.length);
    const wait = {
      id,
      requestId,
      kind,
      startedAt: at,
      endedAt: null,
      endReason: null,
      endSource: null,
    };
    run.waits.push({ ...wait, active: true });
    run.fields.state = 'waiting_interaction';
    this.#waitEvent(run.waits.at(-1)!, 'entered', at);
  }

  exitWait(
    requestId: string,
    reason: string,
    source: string,
    at: number,
    allowMissingEntry = true,
  ): void {
    const run = this.#run;
    const end = { endedAt: at, endReason: reason, endSource: source, active: false };
    const wait = run.waits.findLast((candidate) => candidate.requestId === requestId);
    if (wait?.active) {
      Object.assign(wait, end);
      const isWaiting = run.waits.some(({ active }) => active);
      if (!this.#isFinished) run.fields.state = isWaiting ? 'waiting_interaction' : 'resuming';
      this.#waitEvent(wait, 'exited', at);
    } else if (wait) {
      if (wait.endReason === 'unknown') wait.endReason = reason;
      this.#save();
    } else if (allowMissingEntry && run.waits.length < MAX_WAIT_SEGMENTS) {
      const id = cronTrackingId(run.id, requestId, 'missing-entry');
      run.partial = true;
      run.waits.push({ id, requestId, kind: 'unknown', startedAt: null, ...end });
      this.#waitEvent(run.waits.at(-1)!, 'exited', at);
    }
  }

  /** Opens and closes waits so that they match the interactions that are pending now. */
  syncWaits(pending: readonly { interactionKey: string; kind: string }[], at: number): void {
    for (const { interactionKey, kind } of pending) this.enterWait(interactionKey, kind, at);
    for (const { active, requestId } of this.#run.waits) {
      const isPending = pending.some(({ interactionKey }) => interactionKey === requestId);
      if (active && !isPending) this.exitWait(requestId, 'settled', 'interaction', at);
    }
  }

  get #isFinished(): boolean {
    return this.#run.outcome !== undefined && this.#run.outcome !== 'unknown';
  }

  #waitEvent(wait: WaitSegment, phase: 'entered' | 'exited', at: number): void {
    this.#runEvent({ is_final: this.#isFinished }, at, {
      wait_id: wait.id,
      interaction_id: wait.requestId.startsWith('runtime:') ? null : wait.requestId,
      wait_phase: phase,
      wait_kind: wait.kind,
      wait_started_at: wait.startedAt,
      wait_ended_at: wait.endedAt,
      wait_duration_ms: isClosed(wait) ? wait.endedAt - wait.startedAt : null,
      wait_end_reason: wait.endReason,
      wait_end_source: wait.endSource,
    });
  }

  /** `changes` stay with the run, and `once` goes only into this event. */
  #runEvent(changes: Fields, at: number, once: Fields = {}): void {
    const run = this.#run;
    const occurrence =
      this.#service.getOccurrence(run.fields.scheduled_occurrence_id)?.fields ?? {};
    const scheduling = Object.entries(occurrence).filter(([name]) =>
      schedulingFields.includes(name),
    );
    Object.assign(run.fields, Object.fromEntries(scheduling), changes);
    run.seq += 1;
    const fields = { ...run.fields, ...once, state_scope: 'run', state_seq: run.seq };
    const event = this.#service.event(
      CRON_EVENTS.OCCURRENCE_SUMMARY,
      fields,
      `${run.id}:${run.seq}`,
      at,
    );
    this.#service.store.commit(`run:${run.id}`, run, event);
  }

  #save(): void {
    this.#service.store.commit(`run:${this.#run.id}`, this.#run);
  }
}

/** A manual run has no planned occurrence, so its start stands in for one. */
function restoreManualOccurrence(occurrenceId: string, startedAt: number): Fields {
  return {
    scheduled_occurrence_id: occurrenceId,
    scheduled_at: startedAt,
    started_at: startedAt,
    scheduling_path: 'local',
    peak_shaving_triggered: false,
    peak_shaving_result: 'not_triggered',
    peak_shaving_failure_reason: null,
  };
}

/** Counts the run's waits. Overlapping waits count once towards the duration. */
function waitSummary({ waits, partial, startedAt, fields }: RunFact): Fields {
  const started = waits.filter((wait) => wait.startedAt !== null);
  const closed = started.filter(isClosed).toSorted((a, b) => a.startedAt - b.startedAt);
  const openCount = started.filter(({ active }) => active).length;
  const runEnd = typeof fields.ended_at === 'number' ? fields.ended_at : Infinity;
  let countedUntil = startedAt ?? -Infinity;
  let durationMs = 0;
  for (const wait of closed) {
    const end = Math.min(wait.endedAt, runEnd);
    durationMs += Math.max(0, end - Math.max(wait.startedAt, countedUntil));
    countedUntil = Math.max(countedUntil, end);
  }
  return {
    wait_count: started.length,
    wait_closed_count: closed.length,
    wait_open_count: openCount,
    wait_unknown_count: started.length - closed.length - openCount,
    wait_duration_ms: durationMs,
    wait_summary_status: partial || closed.length < started.length ? 'partial' : 'complete',
  };
}

function isClosed(wait: WaitSegment): wait is WaitSegment & { startedAt: number; endedAt: number } {
  return wait.startedAt !== null && wait.endedAt !== null && wait.endedAt >= wait.startedAt;
}
