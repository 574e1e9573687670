import { and, asc, eq, gt, isNotNull, isNull, lte, min, or, type SQL, sql } from 'drizzle-orm';
import type { SQLiteUpdateSetSource } from 'drizzle-orm/sqlite-core';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { type AppDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import {
  scheduledTaskAdmissions as admissions,
  scheduledTasks as tasks,
  taskRunLogs as runs,
} from '#main/lib/data/scheduled-tasks/schema.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import {
  computeNextRunAtAfterScheduledDispatch,
  MAX_SAFE_TIMESTAMP,
} from '#shared/scheduled-tasks/occurrences.ts';
import type { MissReason, RunTrigger } from '#shared/scheduled-tasks/records.ts';
import { parseSchedule } from '#shared/scheduled-tasks/schedule.ts';

export type TaskRow = typeof tasks.$inferSelect;
export type NewTaskRow = typeof tasks.$inferInsert & { id: string };
export type InterruptionReason = 'app_restart' | 'identity_unavailable';
export type RunResult = { status: 'ok' } | { status: 'error'; error: string };

type TaskChanges = SQLiteUpdateSetSource<typeof tasks>;

/** Reads and writes the scheduled tasks of one identity and their runs. A guarded write reports whether it won. */
export class IdentityCronRepository {
  readonly #database: AppDatabase;
  readonly #scope: LocalIdentityScope;
  readonly #isOwn: SQL;

  constructor(database: AppDatabase, scope: LocalIdentityScope) {
    this.#database = database;
    this.#scope = scope;
    this.#isOwn = eq(tasks.identityKey, scope.identityKey);
  }

  transaction<Result>(work: () => Result): Result {
    return writeTransaction(work, this.#database);
  }

  /** Returns the task unless it is deleted. */
  find(id: string): TaskRow | undefined {
    return this.#select(eq(tasks.id, id), isNull(tasks.deletedAt)).get();
  }

  findIncludingDeleted(id: string): TaskRow | undefined {
    return this.#select(eq(tasks.id, id)).get();
  }

  listAll(): TaskRow[] {
    return this.#select(isNull(tasks.deletedAt)).all();
  }

  /** Lists the enabled tasks whose next run is not later than `now`, earliest first. */
  due(now: number): TaskRow[] {
    return this.#select(isPlanned(), lte(tasks.nextRunAt, now)).orderBy(asc(tasks.nextRunAt)).all();
  }

  findEarliestRunAfter(instant: number): number | null {
    const condition = and(this.#isOwn, isPlanned(), gt(tasks.nextRunAt, instant));
    const earliest = this.#database.select({ at: min(tasks.nextRunAt) }).from(tasks);
    return earliest.where(condition).get()?.at ?? null;
  }

  insert(row: NewTaskRow): void {
    const values = { ...row, identityKey: this.#scope.identityKey };
    runMetadataWrite(this.#database, 'scheduledTasks', this.#database.insert(tasks).values(values));
  }

  /** Applies a change by the user, unless the task has changed since it was read. */
  revise(task: Pick<TaskRow, 'id' | 'taskRevision'>, changes: TaskChanges): boolean {
    const revised = { ...changes, taskRevision: task.taskRevision + 1, updatedAt: new Date() };
    return this.#update(revised, isUnchanged(task)) === 1;
  }

  /** Replaces the payload without counting as a revision, unless the task has changed since it was read. */
  replacePayload(task: TaskRow, payload: string): boolean {
    const guards = [isUnchanged(task), eq(tasks.payload, task.payload)];
    return this.#update({ payload, updatedAt: new Date() }, ...guards) === 1;
  }

  /** Disables the tasks of an app mode, each in its own transaction, and returns their ids. */
  suspendTasksForNamespace(namespace: string, onSuspended: (taskId: string) => void): string[] {
    const candidates = this.#select(isPlanned(), eq(tasks.sessionNamespace, namespace)).all();
    const suspend = (task: TaskRow): boolean => {
      const isSuspended = this.revise(task, { enabled: false, nextRunAt: null });
      if (isSuspended) onSuspended(task.id);
      return isSuspended;
    };
    return candidates.filter((task) => this.transaction(() => suspend(task))).map(({ id }) => id);
  }

  clearDisabled(): void {
    this.#update({ nextRunAt: null }, eq(tasks.enabled, false), isNotNull(tasks.nextRunAt));
  }

  repairOverflow(): void {
    this.#update({ nextRunAt: null }, gt(tasks.nextRunAt, MAX_SAFE_TIMESTAMP));
  }

  /** Moves an overdue task that is not running to its first occurrence after `now`. */
  skipMissed(task: TaskRow, now: number): boolean {
    if (task.identityKey !== this.#scope.identityKey) {
      throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
    }
    if (task.nextRunAt === null || task.nextRunAt >= now) return false;
    return this.advancePast(task, now, isIdle());
  }

  /** Moves the task's next run to its first occurrence after `instant`. */
  advancePast(task: TaskRow, instant: number, guard?: SQL): boolean {
    if (task.nextRunAt === null) return false;
    const schedule = parseSchedule(task.schedule);
    const nextRunAt = schedule
      ? computeNextRunAtAfterScheduledDispatch(schedule, task.nextRunAt, instant)
      : null;
    return this.replan(task, nextRunAt, guard);
  }

  /** Sets the next run, unless the task has changed or moved on since it was read. */
  replan(task: TaskRow, nextRunAt: number | null, guard?: SQL): boolean {
    const { nextRunAt: known } = task;
    const isInPlace = known === null ? isNull(tasks.nextRunAt) : eq(tasks.nextRunAt, known);
    const guards = [isUnchanged(task), isPlanned(), isInPlace, guard];
    return this.#update({ nextRunAt }, ...guards) === 1;
  }

  /** Marks the task as running and opens the run's log entry. Returns false if another run is in progress. */
  beginRun(
    taskId: string,
    run: { id: string; trigger: RunTrigger; scheduledAt: number | null; runAt: number },
  ): boolean {
    return this.transaction(() => {
      const marks = { activeRunId: run.id, runningAt: new Date(run.runAt) };
      if (this.#update(marks, eq(tasks.id, taskId), isIdle()) !== 1) return false;
      const entry = { ...run, taskId, status: 'running' } as const;
      this.#database.insert(runs).values(entry).run();
      return true;
    });
  }

  linkRun(runId: string, links: { chatId: string; subChatId: string; model?: string }): void {
    this.#database.update(runs).set(links).where(eq(runs.id, runId)).run();
  }

  /**
   * Closes a run, its admission and the task's running marks together, so that no crash leaves a task busy for
   * ever. It checks no scope, because a run must also be closed after its identity has signed out.
   */
  finishRun(taskId: string, runId: string, result: RunResult, at: number | null): void {
    this.transaction(() => {
      const durationMs = at === null ? null : sql`max(0, ${at} - ${runs.runAt})`;
      this.#database
        .update(runs)
        .set({ ...result, durationMs })
        .where(and(eq(runs.id, runId), eq(runs.status, 'running')))
        .run();
      const isActive = and(eq(tasks.id, taskId), eq(tasks.activeRunId, runId));
      if (this.#update({ activeRunId: null, runningAt: null }, isActive) === 0) return;
      this.#database
        .update(admissions)
        .set({ state: 'completed', operationVersion: sql`${admissions.operationVersion} + 1` })
        .where(and(eq(admissions.taskId, taskId), eq(admissions.state, 'running')))
        .run();
    });
  }

  /** Returns a function that closes the run as interrupted. */
  captureInterruption(taskId: string, runId: string) {
    return (reason: InterruptionReason, at: number | null): void =>
      this.finishRun(taskId, runId, { status: 'error', error: reason }, at);
  }

  /** Closes the runs that an earlier process left open. Their duration is unknown. */
  recover(activeRunIds: readonly string[]): void {
    const open = this.#database
      .select({ id: runs.id, taskId: runs.taskId })
      .from(runs)
      .innerJoin(tasks, eq(tasks.id, runs.taskId))
      .where(and(this.#isOwn, eq(runs.status, 'running')))
      .all();
    for (const { id, taskId } of open) {
      if (!activeRunIds.includes(id)) this.captureInterruption(taskId, id)('app_restart', null);
    }
    // Imported tasks can carry the marks of a run that has no log entry.
    const marked = this.#select(or(isNotNull(tasks.activeRunId), isNotNull(tasks.runningAt))).all();
    for (const { id, activeRunId } of marked) {
      if (activeRunId && activeRunIds.includes(activeRunId)) continue;
      this.#update({ activeRunId: null, runningAt: null }, eq(tasks.id, id));
    }
  }

  /** Adds one entry to the run log for `missedCount` consecutive occurrences. */
  recordMiss(taskId: string, scheduledAt: number, reason: MissReason, missedCount = 1): void {
    const times = { scheduledAt, runAt: scheduledAt };
    this.#database
      .insert(runs)
      .values({
        taskId,
        ...times,
        status: 'missed',
        error: reason,
        trigger: 'scheduled',
        missedCount,
      })
      .run();
  }

  /** Deletes the misses that a clock ahead of time has recorded. */
  forgetMissesAfter(taskId: string, instant: number): void {
    const isFalse = and(
      eq(runs.taskId, taskId),
      eq(runs.status, 'missed'),
      gt(runs.runAt, instant),
    );
    this.#database.delete(runs).where(isFalse).run();
  }

  #select(...conditions: (SQL | undefined)[]) {
    return this.#database
      .select()
      .from(tasks)
      .where(and(this.#isOwn, ...conditions));
  }

  #update(changes: TaskChanges, ...conditions: (SQL | undefined)[]): number {
    const update = this.#database
      .update(tasks)
      .set(changes)
      .where(and(this.#isOwn, ...conditions));
    return runMetadataWrite(this.#database, 'scheduledTasks', update).changes;
  }
}

function isPlanned(): SQL | undefined {
  return and(eq(tasks.enabled, true), isNull(tasks.deletedAt));
}

function isIdle(): SQL | undefined {
  return and(isNull(tasks.activeRunId), isNull(tasks.runningAt));
}

function isUnchanged({ id, taskRevision }: Pick<TaskRow, 'id' | 'taskRevision'>): SQL | undefined {
  return and(eq(tasks.id, id), eq(tasks.taskRevision, taskRevision), isNull(tasks.deletedAt));
}
