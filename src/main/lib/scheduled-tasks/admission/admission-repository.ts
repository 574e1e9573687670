import {
  and,
  asc,
  eq,
  gt,
  inArray,
  isNotNull,
  isNull,
  lt,
  ne,
  or,
  type SQL,
  sql,
} from 'drizzle-orm';
import type { SQLiteUpdateSetSource } from 'drizzle-orm/sqlite-core';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import {
  scheduledTaskAdmissions as table,
  scheduledTaskMaterializations as marks,
  scheduledTasks as tasks,
} from '#main/lib/data/scheduled-tasks/schema.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import {
  type AdmissionContext,
  type AdmissionFields,
  type AdmissionRow,
  type AdmissionState,
  CANCELLABLE_STATES,
  clearedServerFields,
  clearedWaitFields,
  PROTOCOL_VERSION,
} from './admission-record.ts';

type Changes = SQLiteUpdateSetSource<typeof table>;
type Guard = SQL | undefined;
/** A record as it was read. A write fails if the record has changed since. */
type Occurrence = Pick<AdmissionRow, 'id' | 'operationVersion'>;

const localWait = { state: 'local_initial_wait', localInitial: true } as const;

/** Stores one record for each planned occurrence. Every write is a compare-and-set that reports whether it won. */
export class ScheduledTaskAdmissionRepository {
  readonly #scope: LocalIdentityScope | undefined;

  /** Without a scope, the repository uses that of the running operation. */
  constructor(scope?: LocalIdentityScope) {
    this.#scope = scope;
  }

  /** Throws `IDENTITY_OWNER_MISMATCH` unless the task belongs to the identity. */
  assertTask(taskId: string): void {
    const scope = this.#scope ?? getChatIdentityScope();
    assertLocalIdentityScope(scope);
    const isOwn = and(eq(tasks.id, taskId), eq(tasks.identityKey, scope.identityKey));
    if (getDatabase().select({ id: tasks.id }).from(tasks).where(isOwn).get()) return;
    throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
  }

  /** Returns the record of the occurrence. An existing one is left as it is. */
  createIfAbsent(values: Omit<typeof table.$inferInsert, 'id'>): AdmissionRow {
    this.assertTask(values.taskId);
    getDatabase().insert(table).values(values).onConflictDoNothing().run();
    const row = this.find(values.taskId, values.scheduledAt);
    if (!row) throw new Error('Failed to persist scheduled task admission');
    return row;
  }

  find(taskId: string, scheduledAt: number): AdmissionRow | undefined {
    return this.#select(eq(table.taskId, taskId), eq(table.scheduledAt, scheduledAt)).get();
  }

  findById(id: string): AdmissionRow | undefined {
    return this.#select(eq(table.id, id)).get();
  }

  listActive(): AdmissionRow[] {
    return this.#select(isActive()).all();
  }

  listActiveForTask(taskId: string): AdmissionRow[] {
    return this.#select(isActive(), eq(table.taskId, taskId)).all();
  }

  listUnprojectedMisses(limit: number): AdmissionRow[] {
    return this.#select(eq(table.state, 'missed'), isNull(table.projectedAt)).limit(limit).all();
  }

  updateState(
    id: string,
    fromStates: readonly AdmissionState[],
    to: AdmissionState,
    fields: AdmissionFields = {},
    { operationVersion, notStarted }: { operationVersion?: number; notStarted?: boolean } = {},
  ): boolean {
    return this.#transition({ ...fields, state: to }, id, fromStates, operationVersion, [
      notStarted ? isNull(table.startedAt) : undefined,
      // Only the operations below may move a record onto the local timer.
      to === 'local_initial_wait'
        ? and(eq(table.state, to), eq(table.localInitial, true))
        : undefined,
    ]);
  }

  claimStarted(
    id: string,
    fromStates: readonly AdmissionState[],
    startedAt: number,
    { operationVersion }: { operationVersion?: number } = {},
  ): boolean {
    const waiting = fromStates.filter((state) => CANCELLABLE_STATES.includes(state));
    const changes = { ...clearedWaitFields, state: 'running', startedAt } as const;
    return this.#transition(changes, id, waiting, operationVersion, [
      isCurrentAndUnstarted(),
      sql`(${table.state} != 'local_initial_wait' OR ${table.localInitial})`,
    ]);
  }

  /** Returns the number of records that it cancelled. */
  cancelTask(taskId: string): number {
    const isWaiting = and(eq(table.taskId, taskId), inArray(table.state, CANCELLABLE_STATES));
    return this.#update({ ...clearedWaitFields, state: 'cancelled' }, [isWaiting]);
  }

  restoreLocalInitialForEnable(row: AdmissionRow, now: number): boolean {
    const { id, operationVersion, accountId, environmentKey } = row;
    if (!accountId || !environmentKey) return false;
    const changes = { ...clearedWaitFields, ...localWait, updatedAt: new Date(now) };
    return this.#transition(changes, id, ['cancelled'], operationVersion, [
      isUnstartedIn(accountId, environmentKey),
      eq(table.localInitial, true),
      gt(table.scheduledAt, now),
      isNull(table.occurrenceId),
    ]);
  }

  activateLocalInitialForReschedule(
    id: string,
    version: number,
    accountId: string,
    environmentKey: string,
  ): boolean {
    return this.#transition({ ...clearedServerFields, ...localWait }, id, ['cancelled'], version, [
      isUnstartedIn(accountId, environmentKey),
    ]);
  }

  activateLocalInitialForRecovery(
    id: string,
    version: number,
    accountId: string,
    environmentKey: string,
  ): boolean {
    return this.#transition(toLocalTimer(), id, ['waiting_register'], version, [
      isUnstartedIn(accountId, environmentKey),
      isNull(table.occurrenceId),
      isNull(table.requestStartedAt),
    ]);
  }

  activateLocalForStrategy(
    id: string,
    version: number,
    accountId: string | null,
    environmentKey: string | null,
  ): boolean {
    const changes = { ...toLocalTimer(), accountId, environmentKey };
    const from = [...CANCELLABLE_STATES, 'cancelled'] as const;
    return this.#transition(changes, id, from, version, [isCurrentAndUnstarted()]);
  }

  /** `blocked` means that the server refused the registration as too late. */
  activateLocalInitialForLateRegistration(
    { id, operationVersion }: AdmissionRow,
    now: number,
    blocked: boolean,
    diagnostics: Pick<AdmissionFields, 'requestId' | 'lastHttpStatus'>,
  ): boolean {
    const changes = {
      ...toLocalTimer(),
      ...diagnostics,
      lastErrorCode: blocked ? 'too_late' : null,
    };
    return this.#transition(changes, id, ['waiting_register', 'registering'], operationVersion, [
      isCurrentAndUnstarted(),
      isNull(table.occurrenceId),
      gt(table.scheduledAt, now - 1),
    ]);
  }

  rebindContextChangedOccurrenceAsLocalInitial(
    occurrence: Occurrence,
    { accountId, environmentKey }: AdmissionContext,
    now: number,
  ): boolean {
    return this.#rebind(occurrence, { ...toLocalTimer(), accountId, environmentKey }, now);
  }

  rebindContextChangedOccurrenceAsWaitingRegister(
    occurrence: Occurrence,
    { accountId, environmentKey }: AdmissionContext,
    { reserveAt, fallbackAt }: { reserveAt: number; fallbackAt: number },
    now: number,
  ): boolean {
    const binding = { accountId, environmentKey, reserveAt, fallbackAt, localInitial: false };
    const changes = { ...clearedServerFields, ...binding, state: 'waiting_register' } as const;
    return this.#rebind(occurrence, changes, now);
  }

  getMaterializedThrough(taskId: string, schedule: string): number | undefined {
    const isMark = and(eq(marks.taskId, taskId), eq(marks.schedule, schedule));
    return getDatabase().select().from(marks).where(isMark).get()?.materializedThroughAt;
  }

  /** Moves the mark forward. A changed schedule replaces it, even with an earlier time. */
  advanceMaterializedThrough(taskId: string, schedule: string, through: number): void {
    this.assertTask(taskId);
    const known = this.getMaterializedThrough(taskId, schedule) ?? through;
    const mark = { schedule, materializedThroughAt: Math.max(known, through) };
    getDatabase()
      .insert(marks)
      .values({ taskId, ...mark })
      .onConflictDoUpdate({ target: marks.taskId, set: mark })
      .run();
  }

  resetMaterialization(taskId: string): void {
    this.assertTask(taskId);
    getDatabase().delete(marks).where(eq(marks.taskId, taskId)).run();
  }

  /** Deletes the records of occurrences that a clock ahead of time has missed. */
  forgetMissesAfter(taskId: string, instant: number): void {
    const isFalse = and(eq(table.state, 'missed'), gt(table.scheduledAt, instant));
    getDatabase()
      .delete(table)
      .where(and(this.#isOwn(), eq(table.taskId, taskId), isFalse))
      .run();
  }

  /** Deletes the finished records of old occurrences. The run log keeps their history. */
  pruneBefore(instant: number): void {
    const isFinished = inArray(table.state, ['completed', 'missed', 'cancelled']);
    const isLogged = or(ne(table.state, 'missed'), isNotNull(table.projectedAt));
    const isOld = and(this.#isOwn(), isFinished, isLogged, lt(table.scheduledAt, instant));
    getDatabase().delete(table).where(isOld).run();
  }

  #rebind({ id, operationVersion }: Occurrence, changes: Changes, now: number): boolean {
    const guards = [isCurrentAndUnstarted(), gt(table.scheduledAt, now)];
    return this.#transition(changes, id, CANCELLABLE_STATES, operationVersion, guards);
  }

  #transition(
    changes: Changes,
    id: string,
    fromStates: readonly AdmissionState[],
    version: number | undefined,
    guards: Guard[],
  ): boolean {
    const isAtVersion = version === undefined ? undefined : eq(table.operationVersion, version);
    const isRow = and(eq(table.id, id), inArray(table.state, fromStates), isAtVersion);
    return this.#update(changes, [isRow, ...guards]) === 1;
  }

  #update(changes: Changes, guards: Guard[]): number {
    return getDatabase()
      .update(table)
      .set({
        updatedAt: new Date(),
        ...changes,
        operationVersion: sql`${table.operationVersion} + 1`,
      })
      .where(and(this.#isOwn(), ...guards))
      .run().changes;
  }

  #select(...conditions: Guard[]) {
    return getDatabase()
      .select()
      .from(table)
      .where(and(this.#isOwn(), ...conditions))
      .orderBy(asc(table.scheduledAt));
  }

  #isOwn(): SQL {
    const scope = this.#scope ?? getChatIdentityScope();
    assertLocalIdentityScope(scope);
    return sql`EXISTS (SELECT 1 FROM ${tasks} AS owner
      WHERE owner.id = ${table.taskId} AND owner.identity_key = ${scope.identityKey})`;
  }
}

function toLocalTimer(): Changes {
  const scheduledAt = sql`${table.scheduledAt}`;
  return { ...clearedServerFields, ...localWait, reserveAt: scheduledAt, fallbackAt: scheduledAt };
}

function isActive(): SQL {
  return inArray(table.state, [...CANCELLABLE_STATES, 'running']);
}

function isCurrentAndUnstarted(): Guard {
  return and(eq(table.protocolVersion, PROTOCOL_VERSION), isNull(table.startedAt));
}

function isUnstartedIn(accountId: string, environmentKey: string): Guard {
  const isInContext = and(eq(table.accountId, accountId), eq(table.environmentKey, environmentKey));
  return and(isCurrentAndUnstarted(), isInContext);
}
