import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { delay } from '#shared/async/abort.ts';
import { isSameIdentityScope } from '#shared/identity.ts';
import type { RunningTurn } from './running-turn.ts';

export type RunningTaskInfo = Pick<
  RunningTurn,
  'chatId' | 'subChatId' | 'startedAt' | 'callerContext' | 'ownerRunId'
>;

/** The turns that run now, one in a conversation, and the conversations in which none may begin. */
export class RunningTurns {
  readonly #turns = new Map<string, RunningTurn>();
  /** By how many want that. */
  readonly #taskSubmissionLocks = new Map<string, number>();

  add(turn: RunningTurn): void {
    this.#turns.set(turn.subChatId, turn);
  }

  remove({ subChatId }: RunningTurn): void {
    this.#turns.delete(subChatId);
  }

  get(subChatId: string): RunningTurn | undefined {
    return this.#turns.get(subChatId);
  }

  get all(): RunningTurn[] {
    return [...this.#turns.values()];
  }

  isLocked(subChatId: string): boolean {
    return this.#taskSubmissionLocks.has(subChatId);
  }

  lock(subChatId: string): () => void {
    const change = (by: number): void => {
      const count = (this.#taskSubmissionLocks.get(subChatId) ?? 0) + by;
      if (count > 0) this.#taskSubmissionLocks.set(subChatId, count);
      else this.#taskSubmissionLocks.delete(subChatId);
    };
    change(1);
    return () => change(-1);
  }

  /** The conversations that are at work for the identity of the running operation, or for anybody. */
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

  /** False when the turn still runs after that time. */
  async waitForTurnCompletion(
    subChatId: string,
    hostTurnId: string,
    timeout?: number,
  ): Promise<boolean> {
    const turn = this.#turns.get(subChatId);
    if (turn?.hostTurnId !== hostTurnId) return true;
    const completed = turn.completion.then(() => true);
    if (timeout === undefined) return completed;
    const patience = new AbortController();
    const expired = delay(timeout, patience.signal).then(() => false);
    expired.catch(() => {});
    return Promise.race([completed, expired]).finally(() => patience.abort());
  }
}
