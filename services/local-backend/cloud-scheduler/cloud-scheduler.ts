import { randomUUID } from 'node:crypto';
import { toExactJson } from '#shared/cloud-schedules/exact-json.ts';
import type { SchedulerRunError } from '#shared/cloud-schedules/records.ts';
import { readWireTrigger, toSchedule } from '#shared/cloud-schedules/trigger.ts';
import type { SessionEvent } from '#shared/cloud-sessions/protocol.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import {
  computeMissedOccurrences,
  computeNextOccurrenceAfter,
  computeNextRunAtAfterScheduledDispatch,
  MISSED_OCCURRENCE_CAP,
} from '#shared/scheduled-tasks/occurrences.ts';
import { type SessionService, toSessionError } from '../sessions/session-service.ts';
import type { Session } from '../sessions/session-store.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import {
  type Definition,
  type Execution,
  ScheduleStore,
  type StoredSchedule,
} from './schedule-store.ts';

/** A run that could not start within this time is missed. */
const maxLatenessMs = 5 * 60_000;
/** Timers stand still while the computer sleeps and do not notice a changed clock. */
const maxDelayMs = 60_000;

interface Options {
  folder: string;
  accounts: Pick<Accounts, 'identities' | 'sessionsOf'>;
  sessions: Pick<SessionService, 'create' | 'findCreated' | 'notified' | 'require'>;
  /** Throws a `TaskError` if no run could use what the prompt mentions. */
  assertResources: (prompt: string) => void;
}

/** Starts a task at each time of a schedule, whether or not the application is open. */
export class CloudScheduler {
  readonly store: ScheduleStore;
  readonly assertResources: Options['assertResources'];
  readonly #accounts: Options['accounts'];
  readonly #sessions: Options['sessions'];
  readonly #stopListening: () => void;
  #timer: NodeJS.Timeout | undefined;
  #isDisposed = false;

  constructor({ folder, accounts, sessions, assertResources }: Options) {
    this.assertResources = assertResources;
    this.#accounts = accounts;
    this.#sessions = sessions;
    this.store = new ScheduleStore(folder);
    this.#stopListening = sessions.notified.on(({ params: { sessionId } }) =>
      this.#settleRuns((run) => run.sessionId === sessionId),
    );
    this.#settleRuns(() => true);
    this.check();
  }

  /** Returns whether a run will be due for somebody who is signed in. */
  hasActiveSchedules(): boolean {
    return this.store
      .list()
      .some((schedule) => this.nextRunOf(schedule) !== null && this.#isSignedIn(schedule));
  }

  /** Returns null for a paused schedule and for one that is over. */
  nextRunOf(schedule: StoredSchedule): number | null {
    return schedule.status === 'active'
      ? findNextRun(schedule.trigger, schedule.handledThrough)
      : null;
  }

  /** Returns the run's session, unless the user has deleted it. */
  sessionOf({ identityId }: StoredSchedule, run: Execution): Session | undefined {
    return run.status === 'missed' ? undefined : this.#findSession(identityId, run);
  }

  create(identityId: string, definition: Definition, isPaused: boolean): StoredSchedule {
    const now = Date.now();
    return this.#change({
      ...definition,
      id: randomUUID(),
      identityId,
      status: isPaused ? 'paused' : 'active',
      createdAt: now,
      updatedAt: now,
      handledThrough: now,
      executions: [],
    });
  }

  /** With other times or another status, runs that were due before are neither made up for nor recorded as missed. */
  update(
    schedule: StoredSchedule,
    change: Partial<Definition> & Pick<Partial<StoredSchedule>, 'status'>,
  ): StoredSchedule {
    const now = Date.now();
    const changed = { ...schedule, ...change, updatedAt: now };
    const isSameTime =
      changed.status === schedule.status &&
      toExactJson(changed.trigger) === toExactJson(schedule.trigger);
    return this.#change(isSameTime ? changed : { ...changed, handledThrough: now });
  }

  delete({ id }: StoredSchedule): void {
    this.store.delete(id);
  }

  /** Starts a run now. Returns false if one is running. */
  runNow(schedule: StoredSchedule): boolean {
    if (schedule.executions.some(isRunning)) return false;
    this.#startRun(schedule, Date.now());
    return true;
  }

  /** Starts what is due, and waits for the next run. */
  check(): void {
    clearTimeout(this.#timer);
    if (this.#isDisposed) return;
    this.#settleRuns(({ sessionId }) => sessionId === undefined);
    const now = Date.now();
    let hasFailed = false;
    for (const schedule of this.store.list()) {
      try {
        this.#advance(schedule, now);
      } catch (error) {
        hasFailed = true;
        // The disk may be full. Nothing has been started, so the next check tries again.
        console.error('Local services: Failed to start a scheduled task.', error);
      }
    }
    const delays = this.store.list().flatMap((schedule) => {
      const next = this.nextRunOf(schedule);
      if (next === null) return [];
      return this.#isSignedIn(schedule) ? next - Date.now() : maxDelayMs;
    });
    if (delays.length === 0) return;
    const delayMs = hasFailed ? maxDelayMs : Math.min(...delays, maxDelayMs);
    this.#timer = setTimeout(() => this.check(), delayMs);
  }

  dispose(): void {
    this.#isDisposed = true;
    clearTimeout(this.#timer);
    this.#stopListening();
  }

  #change(schedule: StoredSchedule): StoredSchedule {
    this.store.save(schedule);
    this.check();
    return this.store.get(schedule.id)!;
  }

  #advance(schedule: StoredSchedule, now: number): void {
    const { trigger, executions } = schedule;
    // Whoever signs in again finds the runs of the meantime as missed.
    if (schedule.status !== 'active' || !this.#isSignedIn(schedule)) return;
    if (schedule.handledThrough > now) {
      // The clock was set back.
      this.store.save({ ...schedule, handledThrough: now });
      return;
    }
    const first = findNextRun(trigger, schedule.handledThrough);
    if (first === null || first > now) return;
    let due: number | undefined;
    const earliest = Math.max(schedule.handledThrough, now - maxLatenessMs);
    for (let at = findNextRun(trigger, earliest); at !== null && at <= now;) {
      due = at;
      at = findNextRun(trigger, at);
    }
    let history = executions;
    if (due !== first) {
      const count = countRuns(trigger, first, due ?? now + 1);
      history = withMissedRuns(history, first, count, 'offline');
    }
    // The clock may have been set back since it ran.
    const hasRun = executions.some((run) => run.scheduledAt === due && run.status !== 'missed');
    if (hasRun) due = undefined;
    const isBusy = due !== undefined && executions.some(isRunning);
    if (isBusy) history = withMissedRuns(history, due!, 1, 'previous_run');
    const handled = { ...schedule, handledThrough: now, executions: history };
    if (due === undefined || isBusy) this.store.save(handled);
    else this.#startRun(handled, due);
  }

  #startRun(schedule: StoredSchedule, scheduledAt: number): void {
    const startedAt = Date.now();
    const run: Execution = { id: randomUUID(), scheduledAt, startedAt, status: 'running' };
    // Recorded first: a process that ends here must not start the run again under another key.
    this.store.save({ ...schedule, executions: [...schedule.executions, run] });
    this.#createSession(schedule, run);
  }

  /** Has no further effect if the run's session exists. */
  #createSession({ id, identityId, name, target }: StoredSchedule, run: Execution): void {
    const { prompt, mode, files = [] } = target.payload;
    const links = files.map(({ file_name, jupa_id }) => {
      return { type: 'resource_link' as const, name: file_name, uri: jupa_id };
    });
    let change: Partial<Execution>;
    try {
      const { session_id: sessionId } = this.#sessions.create(identityId, run.id, {
        name,
        prompt: [{ type: 'text', text: prompt }, ...links],
        mode_id: mode,
        scheduler_task_id: id,
      });
      change = { sessionId };
    } catch (error) {
      const cause = toSessionError(error);
      change = {
        status: 'failed',
        endedAt: Date.now(),
        error: errorCode(cause) ?? errorMessage(cause),
      };
    }
    this.#updateRun(id, run.id, change);
    // The turn may have ended before its session was known here.
    this.#settleRuns(({ sessionId }) => sessionId !== undefined && sessionId === change.sessionId);
  }

  #updateRun(scheduleId: string, runId: string, change: Partial<Execution>): void {
    const schedule = this.store.get(scheduleId);
    if (!schedule) return;
    const executions = schedule.executions.map((run) =>
      run.id === runId ? { ...run, ...change } : run,
    );
    this.store.save({ ...schedule, executions });
  }

  /** Records how runs have ended, also those that an earlier process has started. */
  #settleRuns(isMeant: (run: Execution) => boolean): void {
    for (const schedule of this.store.list()) {
      for (const run of schedule.executions) {
        if (!isRunning(run) || !isMeant(run)) continue;
        try {
          this.#settle(schedule, run);
        } catch (error) {
          console.error('Local services: Failed to record the end of a scheduled task.', error);
        }
      }
    }
  }

  #settle(schedule: StoredSchedule, run: Execution): void {
    if (run.sessionId === undefined && Date.now() - run.scheduledAt <= maxLatenessMs) {
      this.#createSession(schedule, run);
      return;
    }
    const session = this.#findSession(schedule.identityId, run);
    const end = session
      ? findEnd(session, run.id)
      : { error: run.sessionId === undefined ? 'interrupted' : 'cancelled' };
    if (!end && run.sessionId !== undefined) return;
    this.#updateRun(schedule.id, run.id, {
      sessionId: session?.record.id ?? run.sessionId,
      ...(end && {
        status: end.error === undefined ? 'completed' : 'failed',
        endedAt: Date.now(),
        error: end.error,
      }),
    });
  }

  #findSession(identityId: string, run: Execution): Session | undefined {
    if (run.sessionId === undefined) return this.#sessions.findCreated(identityId, run.id);
    try {
      return this.#sessions.require(identityId, run.sessionId);
    } catch {
      return undefined;
    }
  }

  #isSignedIn({ identityId }: StoredSchedule): boolean {
    const identity = this.#accounts.identities.find(({ id }) => id === identityId);
    return identity !== undefined && this.#accounts.sessionsOf(identity.userId).length > 0;
  }
}

/** Returns the first run after `instant`, or null if there is none. */
export function findNextRun(trigger: Definition['trigger'], instant: number): number | null {
  const known = readWireTrigger(trigger);
  if (!known) return null;
  const schedule = toSchedule(known);
  return known.kind === 'every'
    ? computeNextRunAtAfterScheduledDispatch(schedule, Date.parse(known.startFrom), instant)
    : computeNextOccurrenceAfter(schedule, instant);
}

/** Counts the runs from `first` to just before `until`, up to `MISSED_OCCURRENCE_CAP`. */
function countRuns(trigger: Definition['trigger'], first: number, until: number): number {
  const known = readWireTrigger(trigger);
  return known ? computeMissedOccurrences(toSchedule(known), first, until).length : 1;
}

function isRunning({ status }: Execution): boolean {
  return status === 'running';
}

/** Consecutive missed runs share one entry, so that they do not push the others out. */
function withMissedRuns(
  executions: readonly Execution[],
  scheduledAt: number,
  count: number,
  error: SchedulerRunError,
): Execution[] {
  const last = executions.at(-1);
  if (last?.status === 'missed' && last.error === error) {
    const missedCount = Math.min((last.missedCount ?? 1) + count, MISSED_OCCURRENCE_CAP);
    return [...executions.slice(0, -1), { ...last, missedCount }];
  }
  const missed = { id: randomUUID(), scheduledAt, status: 'missed', error } as const;
  return [...executions, { ...missed, missedCount: count }];
}

/** Returns how the turn of a prompt has ended, or undefined while it is running. */
function findEnd(session: Session, promptId: string): { error?: string } | undefined {
  if (session.turn.turnId === promptId) return undefined;
  // A process can end before it has sent the prompt.
  const start = session.turn.prompts.get(promptId) ?? session.lastSeqId;
  for (let position = start; position < session.lastSeqId;) {
    const lines = session.log.read(position);
    position += lines.length;
    for (const line of lines) {
      const isAbout = line.includes(`"id":"${promptId}"`);
      const event = isAbout ? (JSON.parse(line) as SessionEvent) : undefined;
      if (event?.id !== promptId || event.method !== undefined) continue;
      if (event.error) {
        const { data, message } = event.error;
        return { error: isRecord(data) && typeof data.code === 'string' ? data.code : message };
      }
      const isCancelled = isRecord(event.result) && event.result.stopReason === 'cancelled';
      return { error: isCancelled ? 'cancelled' : undefined };
    }
  }
  return { error: 'interrupted' };
}
