import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { delay, untilAborted } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { isSameIdentityScope } from '#shared/identity.ts';
import type { RunningTurn } from './running-turn.ts';

export type RunningTaskInfo = Pick<
  RunningTurn,
  'chatId' | 'subChatId' | 'startedAt' | 'callerContext' | 'ownerRunId'
>;

export type ExecutionEnvironmentState =
  | { type: 'idle' | 'pending' }
  | { type: 'turn'; turnId: string };

interface TaskTransition {
  subChatId: string;
  ownerRunId: string | undefined;
  completion: Promise<void>;
}

/** The in-memory state of all conversations: running turns, stop locks, reservations and open transitions. */
export class RunningTurns {
  /** Set at shutdown. No turn starts afterwards. */
  isCleaningUp = false;
  readonly #turns = new Map<string, RunningTurn>();
  readonly #taskSubmissionLocks = new Set<{ subChatId: string }>();
  readonly #pendingTaskTransitions = new Set<TaskTransition>();
  readonly #controlTurnReservations = new Map<string, { key: string; release: Dispose }>();
  readonly #revisions = new Map<string, number>();
  /** Fires with a conversation's id when a turn, a lock or a reservation has let go of it. */
  readonly #released = new Emitter<string>();

  add(turn: RunningTurn): void {
    this.#turns.set(turn.subChatId, turn);
    this.#advanceRevision(turn.subChatId);
  }

  remove({ subChatId }: RunningTurn): void {
    this.#turns.delete(subChatId);
    this.#released.emit(subChatId);
  }

  get(subChatId: string): RunningTurn | undefined {
    return this.#turns.get(subChatId);
  }

  get all(): RunningTurn[] {
    return [...this.#turns.values()];
  }

  /** Returns true if a turn may start now. */
  isFree(subChatId: string): boolean {
    const isTaken = this.#turns.has(subChatId) || this.#controlTurnReservations.has(subChatId);
    return !isTaken && !this.#isLocked(subChatId);
  }

  /** Resolves once the conversation has been free. Another turn may have taken it by the time the caller resumes. */
  async whenFree(subChatId: string): Promise<void> {
    if (this.isFree(subChatId)) return;
    await new Promise<void>((resolve) => {
      const unsubscribe = this.#released.on((released) => {
        if (released !== subChatId || !this.isFree(subChatId)) return;
        unsubscribe();
        resolve();
      });
    });
  }

  getExecutionEnvironmentState(subChatId: string): ExecutionEnvironmentState {
    const turn = this.#turns.get(subChatId);
    if (this.#isLocked(subChatId) || turn?.stopped) return { type: 'pending' };
    if (turn) return { type: 'turn', turnId: turn.hostTurnId };
    return { type: this.listTransitions(subChatId).length > 0 ? 'pending' : 'idle' };
  }

  /** Returns a number that grows whenever a turn or a transition begins in the conversation. */
  getExecutionEnvironmentRevision(subChatId: string): number {
    return this.#revisions.get(subChatId) ?? 0;
  }

  /** Keeps turns from starting until the lock is released. Releasing it twice does nothing. */
  lock(subChatId: string): Dispose {
    const token = { subChatId };
    this.#taskSubmissionLocks.add(token);
    return () => {
      if (this.#taskSubmissionLocks.delete(token)) this.#released.emit(subChatId);
    };
  }

  /** Marks work that surrounds a turn, so that a stop waits for it. Returns the function that ends it. */
  beginPendingTaskTransition(subChatId: string, ownerRunId?: string): Dispose {
    let resolve = (): void => {};
    const completion = new Promise<void>((settle) => (resolve = settle));
    const transition = { subChatId, ownerRunId, completion };
    this.#pendingTaskTransitions.add(transition);
    this.#advanceRevision(subChatId);
    return () => {
      this.#pendingTaskTransitions.delete(transition);
      resolve();
    };
  }

  listTransitions(subChatId: string): TaskTransition[] {
    return [...this.#pendingTaskTransitions].filter((open) => open.subChatId === subChatId);
  }

  getControlTurnKey(subChatId: string): string | undefined {
    return this.#controlTurnReservations.get(subChatId)?.key;
  }

  reserveControlTurn(subChatId: string, key: string): void {
    const release = this.beginPendingTaskTransition(subChatId);
    this.#controlTurnReservations.set(subChatId, { key, release });
  }

  releaseControlTurn(subChatId: string): void {
    this.#controlTurnReservations.get(subChatId)?.release();
    if (this.#controlTurnReservations.delete(subChatId)) this.#released.emit(subChatId);
  }

  /** Returns the conversations with a running turn, limited to the current identity if there is one. */
  getRunningTaskIds(): string[] {
    const scope = getChatIdentityScope();
    return this.all
      .filter(({ identityScope }) => !scope || isSameIdentityScope(identityScope, scope))
      .map(({ subChatId }) => subChatId);
  }

  getRunningTaskInfo(subChatId: string): RunningTaskInfo | null {
    const turn = this.#turns.get(subChatId);
    if (!turn) return null;
    const { chatId, startedAt, callerContext, ownerRunId } = turn;
    return { chatId, subChatId, startedAt, callerContext, ownerRunId };
  }

  /** Returns false if the turn is still running when the time-out expires. */
  async waitForTurnCompletion(
    subChatId: string,
    hostTurnId: string,
    timeoutMs?: number,
  ): Promise<boolean> {
    const turn = this.#turns.get(subChatId);
    if (turn?.hostTurnId !== hostTurnId) return true;
    const completed = turn.completion.then(() => true);
    if (timeoutMs === undefined) return completed;
    const timer = new AbortController();
    const expired = delay(timeoutMs, timer.signal).then(() => false);
    return Promise.race([completed, expired]).finally(() => timer.abort());
  }

  /** Returns true once the owner's turn accepts steering, and false if it ends or either signal aborts first. */
  async waitForInputReady(
    subChatId: string,
    ownerRunId: string | undefined,
    signal?: AbortSignal,
  ): Promise<boolean> {
    const turn = this.#turns.get(subChatId);
    if (!turn || turn.ownerRunId !== ownerRunId) return false;
    const aborted = AbortSignal.any(signal ? [turn.signal, signal] : [turn.signal]);
    // An abort is the only way in which this wait rejects, and the result below reports it.
    await untilAborted(Promise.race([turn.whenSteerReady, turn.completion]), aborted).catch(
      () => {},
    );
    return !aborted.aborted && turn.steerReady && this.#turns.get(subChatId) === turn;
  }

  #isLocked(subChatId: string): boolean {
    const tokens = [...this.#taskSubmissionLocks];
    return this.isCleaningUp || tokens.some((token) => token.subChatId === subChatId);
  }

  #advanceRevision(subChatId: string): void {
    this.#revisions.set(subChatId, this.getExecutionEnvironmentRevision(subChatId) + 1);
  }
}
