import type {
  FollowUpMode,
  QueuedMessageUpdate,
  TurnInputQueueItem,
  TurnInputQueueSnapshot,
} from '#shared/chat-session/turn-queue.ts';
import { AgentCapabilityError } from '#shared/agent-capability-error.ts';
import { CodedError } from '#shared/errors.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import type { TurnInputSource, TurnInputState } from '#shared/turn-inputs.ts';
import { getDatabase, prepared } from '../db/database.ts';
import { assertSubChatIdentityAccess, identityTransaction } from '../ownership.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertAnnotationHandoff } from './annotation-handoff.ts';
import {
  bumpQueueVersion,
  clearPauseIfQueueEmpty,
  endPause,
  listVisibleInputs,
  pauseQueue,
  readQueueRecord,
  updateQueueRecord,
} from './queue-record.ts';
import { recoverInterruptedTurnInputs } from './recovery.ts';
import { agentTurnInputs } from './schema.ts';
import { resolveTurnInputReorderUpdates } from './reorder.ts';
import {
  changeTurnInput,
  finishTurnInput,
  readTurnInput,
  readTurnInputIn,
} from './turn-input-rows.ts';
import {
  describeParams,
  EDITABLE_QUEUE_STATES,
  type PersistedTurnInput,
  readContent,
  replaceEditablePrompt,
  toQueueItem,
  type TurnInputParams,
  type TurnInputRow,
  VISIBLE_QUEUE_STATES,
} from './turn-input.ts';

export interface TurnInputSubmission {
  id: string;
  chatId: string;
  subChatId: string;
  messageId: string;
  state: TurnInputState;
  requestDigest: string | undefined;
  errorCode: string | null;
  errorMessage: string | null;
}

interface EditLock {
  id: string;
  /** Absent when the application holds it, not a page. */
  pageId: string | undefined;
  /** The sign-in with which it ends, because nobody can give it back afterwards. */
  activationId: string;
}

/**
 * The queue of each conversation. An input that was accepted is there until it became a turn or was removed,
 * whatever happens to the application. Asking for a change that no longer fits does nothing and answers so.
 */
export class TurnInputRepository {
  readonly #editLocks = new Map<string, EditLock>();

  /** Puts the input at the end. The same request again changes nothing. */
  submit(input: {
    params: TurnInputParams;
    requestDigest: string;
    source: TurnInputSource;
    /** By default it may join a running turn, if the conversation is set so. */
    deliveryPolicy?: string;
  }): void {
    const { params, requestDigest, source, deliveryPolicy } = input;
    const { chatId, subChatId, userMessageId } = params;
    identityTransaction(() => {
      const known = readTurnInput(userMessageId, subChatId);
      if (known) {
        if (readContent(known).requestDigest === requestDigest) return;
        throw new CodedError('IDEMPOTENCY_CONFLICT');
      }
      assertSubChatIdentityAccess(subChatId, chatId);
      const content: PersistedTurnInput = { params, requestDigest };
      getDatabase()
        .insert(agentTurnInputs)
        .values({
          id: userMessageId,
          chatId,
          subChatId,
          messageId: userMessageId,
          content: JSON.stringify(content),
          state: 'queued',
          position: (listVisibleInputs(subChatId).at(-1)?.position ?? -1) + 1,
          source,
          deliveryPolicy,
          ...describeParams(params),
        })
        .run();
      bumpQueueVersion(subChatId);
    });
  }

  getSubmission(inputId: string): TurnInputSubmission | null {
    const row = readTurnInput(inputId);
    if (!row) return null;
    const { id, chatId, subChatId, messageId, state, errorCode, errorMessage } = row;
    const { requestDigest } = readContent(row);
    return { id, chatId, subChatId, messageId, state, requestDigest, errorCode, errorMessage };
  }

  getParams(inputId: string, subChatId?: string): TurnInputParams | null {
    const row = readTurnInput(inputId, subChatId);
    return row ? readContent(row).params : null;
  }

  getSnapshot(subChatId: string): TurnInputQueueSnapshot {
    assertSubChatIdentityAccess(subChatId);
    const record = readQueueRecord(subChatId);
    return {
      subChatId,
      queueVersion: record.turnInputQueueVersion ?? 0,
      followUpMode: record.followUpMode ?? 'queue',
      paused: record.queuePause !== undefined,
      pauseReason: record.queuePause?.reason,
      items: listVisibleInputs(subChatId).map((row) => toQueueItem(row, this.#isLocked(row))),
    };
  }

  setFollowUpMode(subChatId: string, followUpMode: FollowUpMode): void {
    identityTransaction(() => {
      assertSubChatIdentityAccess(subChatId);
      bumpQueueVersion(subChatId, (record) => (record.followUpMode = followUpMode));
    });
  }

  /**
   * Takes the first input out of the queue to start its turn. It never passes over one that is being edited,
   * and one that a pause holds only once the user goes on. End it with `markConsumed`, `markStartFailed` or
   * `releaseStarting`.
   */
  claimNext(subChatId: string): TurnInputQueueItem | null {
    return identityTransaction(() => {
      assertSubChatIdentityAccess(subChatId);
      const waiting = listVisibleInputs(subChatId);
      const isResuming = readQueueRecord(subChatId).queuePause?.resumingMessageId !== undefined;
      // What stands behind the first input stays held until that one has begun.
      if (isResuming && waiting.some(({ state }) => state === 'starting')) return null;
      const head = isResuming
        ? waiting.find(({ state }) => EDITABLE_QUEUE_STATES.includes(state))
        : waiting.find(({ state, blockedByPause }) => state === 'queued' && !blockedByPause);
      if (!head || this.#isLocked(head)) return null;
      if (isResuming) this.#resumeWith(head);
      return this.#claim(head);
    });
  }

  /** Takes this input, wherever it stands: the user wants it sent now. */
  claimSpecific(subChatId: string, inputId: string): TurnInputQueueItem | null {
    return identityTransaction(() => {
      const row = readTurnInput(inputId, subChatId);
      if (!row || this.#isLocked(row) || !EDITABLE_QUEUE_STATES.includes(row.state)) return null;
      return this.#claim(row);
    });
  }

  /** Lets a paused queue go on. What stands behind the first input waits until that one has started. */
  requestResume(subChatId: string): void {
    identityTransaction(() => {
      assertSubChatIdentityAccess(subChatId);
      const head = listVisibleInputs(subChatId).find(({ blockedByPause }) => blockedByPause);
      if (head) this.#resumeWith(head);
      else clearPauseIfQueueEmpty(subChatId);
    });
  }

  claimHeadForResume(subChatId: string): TurnInputQueueItem | null {
    const { queuePause } = readQueueRecord(subChatId);
    return queuePause?.resumingMessageId ? this.claimNext(subChatId) : null;
  }

  /** Gives a claimed input back that has not begun. */
  releaseStarting(inputId: string): boolean {
    return this.#endClaim(inputId, (row) => {
      changeTurnInput(row, { state: 'queued', errorCode: null, errorMessage: null });
      bumpQueueVersion(row.subChatId);
    });
  }

  /** The turn has taken over a claimed input. */
  markConsumed(inputId: string): boolean {
    return this.#endClaim(inputId, (row) => {
      assertAnnotationHandoff(row);
      finishTurnInput(row, 'consumed', { handedOffAt: new Date() });
      const { queuePause } = readQueueRecord(row.subChatId);
      if (queuePause?.resumingMessageId === row.id) endPause(row.subChatId);
      bumpQueueVersion(row.subChatId);
      clearPauseIfQueueEmpty(row.subChatId);
    });
  }

  /** Nothing else starts until the user has seen that this one could not. */
  markStartFailed(inputId: string, message: string, code = 'start_failed'): boolean {
    return this.#endClaim(inputId, (row) => {
      changeTurnInput(row, { state: 'start_failed', errorCode: code, errorMessage: message });
      pauseQueue(row.subChatId, { reason: 'start_failed', blockedMessageId: row.id });
    });
  }

  /** Answers whether anything waits that the stop now holds. */
  pauseForUserStop(subChatId: string): boolean {
    return this.#pause(subChatId, { reason: 'user_stop' });
  }

  /** What waits may build on the answer that has failed. An earlier pause keeps its reason. */
  pauseForFailedTurn(subChatId: string): boolean {
    const { reason = 'turn_failed', blockedMessageId } =
      readQueueRecord(subChatId).queuePause ?? {};
    return this.#pause(subChatId, { reason, blockedMessageId });
  }

  /** Holds the input, and with it everything behind it, for one editor. */
  beginEdit(subChatId: string, inputId: string, pageId?: string): boolean {
    return identityTransaction(() => {
      const row = readTurnInput(inputId, subChatId);
      const lock = this.#findEditLock(subChatId);
      if (lock) return lock.id === inputId && lock.pageId === pageId;
      if (!row || !EDITABLE_QUEUE_STATES.includes(row.state)) return false;
      assertFirstTurnConfirmed(row);
      bumpQueueVersion(subChatId);
      const { activationId } = requireChatIdentityScope();
      this.#editLocks.set(subChatId, { id: inputId, pageId, activationId });
      return true;
    });
  }

  cancelEdit(subChatId: string, inputId: string): boolean {
    return identityTransaction(() => {
      assertSubChatIdentityAccess(subChatId);
      if (this.#findEditLock(subChatId)?.id !== inputId) return false;
      bumpQueueVersion(subChatId);
      return this.#editLocks.delete(subChatId);
    });
  }

  /** Gives the input its new text, and new parts if there are any, and ends its edit. */
  update(edited: QueuedMessageUpdate): TurnInputQueueItem | undefined {
    const { subChatId, id, prompt } = edited;
    return identityTransaction(() => {
      const row = readTurnInput(id, subChatId);
      if (!row || !EDITABLE_QUEUE_STATES.includes(row.state)) return undefined;
      const content = readContent(row);
      const oldParts = content.params.userMessageParts;
      const userMessageParts =
        edited.userMessageParts ?? (oldParts && replaceEditablePrompt(oldParts, prompt));
      const params: TurnInputParams = { ...content.params, prompt, userMessageParts };
      const next = changeTurnInput(row, {
        content: JSON.stringify({ ...content, params }),
        ...describeParams(params),
      });
      bumpQueueVersion(subChatId);
      if (this.#isLocked(row)) this.#editLocks.delete(subChatId);
      return toQueueItem(next);
    });
  }

  removeSessionInput(
    subChatId: string,
    inputId: string,
    options: { expectedVersion?: number; ownerRunId?: string; allowStarting?: boolean } = {},
  ): boolean {
    return identityTransaction(() => {
      const row = readTurnInput(inputId, subChatId);
      if (!row || this.#isLocked(row)) return false;
      const { expectedVersion = row.version, ownerRunId, allowStarting } = options;
      const isRemovable =
        EDITABLE_QUEUE_STATES.includes(row.state) || (allowStarting && row.state === 'starting');
      if (!isRemovable || expectedVersion !== row.version) return false;
      if (ownerRunId && ownerRunId !== readContent(row).params.ownerRunId) return false;
      finishTurnInput(row, 'removed');
      bumpQueueVersion(subChatId);
      clearPauseIfQueueEmpty(subChatId);
      return true;
    });
  }

  /** Removes everything that waits and answers how much it was. */
  clear(subChatId: string): number {
    return identityTransaction(() => {
      assertSubChatIdentityAccess(subChatId);
      const waiting = listVisibleInputs(subChatId);
      for (const row of waiting) finishTurnInput(row, 'removed');
      if (waiting.length > 0) bumpQueueVersion(subChatId);
      clearPauseIfQueueEmpty(subChatId);
      this.#editLocks.delete(subChatId);
      return waiting.length;
    });
  }

  /** Puts the inputs that can be moved into this order. False when the queue has changed meanwhile. */
  reorder(subChatId: string, inputIds: readonly string[], expectedQueueVersion: number): boolean {
    return identityTransaction(() => {
      assertSubChatIdentityAccess(subChatId);
      const rows = listVisibleInputs(subChatId);
      const updates = resolveTurnInputReorderUpdates({
        items: rows.map(({ id, position, state }) => ({
          id,
          position,
          reorderable: EDITABLE_QUEUE_STATES.includes(state),
        })),
        inputIds,
        queueVersion: readQueueRecord(subChatId).turnInputQueueVersion ?? 0,
        expectedQueueVersion,
      });
      if (!updates) return false;
      for (const row of rows) {
        const position = updates.get(row.id);
        if (position !== undefined) changeTurnInput(row, { position });
      }
      bumpQueueVersion(subChatId);
      return true;
    });
  }

  /** What the message is to be stored with, once the skill that it asks for has been accepted. */
  persistAcceptedCreationMetadata(inputId: string, userMessageMetadata: MessageMetadata): void {
    if (userMessageMetadata.skillCreation === undefined) return;
    identityTransaction(() => {
      const row = readTurnInput(inputId);
      if (!row) return;
      const content = readContent(row);
      const params = { ...content.params, userMessageMetadata };
      changeTurnInput(row, { content: JSON.stringify({ ...content, params }) });
    });
  }

  /** How much waits in each conversation of the identity. */
  getQueueCounts(): { subChatId: string; count: number }[] {
    return prepared<{ subChatId: string; count: number }>(
      `SELECT inputs.sub_chat_id AS subChatId, count(*) AS count FROM agent_turn_inputs AS inputs
       JOIN chats ON chats.id = inputs.chat_id WHERE identity_key = $owner
       AND state IN (SELECT value FROM json_each($states)) GROUP BY inputs.sub_chat_id`,
    ).all({
      owner: requireChatIdentityScope().identityKey,
      states: JSON.stringify(VISIBLE_QUEUE_STATES),
    });
  }

  /**
   * Settles what the end of the application left half done, and holds what waited for a turn that it cut off.
   * Only while nothing of the conversation runs.
   */
  recoverInterruptedTurnInputs(subChatId: string): boolean {
    const isRecovered = recoverInterruptedTurnInputs(subChatId);
    const waits = listVisibleInputs(subChatId).some(
      ({ state, blockedByPause }) => state === 'queued' && !blockedByPause,
    );
    if (!waits || this.#findEditLock(subChatId)) return isRecovered;
    return this.pauseForFailedTurn(subChatId);
  }

  #pause(subChatId: string, pause: Parameters<typeof pauseQueue>[1]): boolean {
    return identityTransaction(() => {
      assertSubChatIdentityAccess(subChatId);
      if (listVisibleInputs(subChatId).length === 0) return false;
      pauseQueue(subChatId, pause);
      return true;
    });
  }

  #findEditLock(subChatId: string): EditLock | undefined {
    const lock = this.#editLocks.get(subChatId);
    return lock?.activationId === requireChatIdentityScope().activationId ? lock : undefined;
  }

  #isLocked({ id, subChatId }: TurnInputRow): boolean {
    return this.#findEditLock(subChatId)?.id === id;
  }

  #claim(row: TurnInputRow): TurnInputQueueItem {
    const next = changeTurnInput(row, { state: 'starting' });
    bumpQueueVersion(row.subChatId);
    return toQueueItem(next);
  }

  #endClaim(inputId: string, end: (row: TurnInputRow) => void): boolean {
    return identityTransaction(() => {
      const row = readTurnInputIn('starting', inputId);
      if (row) end(row);
      return row !== undefined;
    });
  }

  #resumeWith(head: TurnInputRow): void {
    updateQueueRecord(head.subChatId, ({ queuePause }) => {
      if (queuePause) queuePause.resumingMessageId = head.id;
    });
  }
}

/**
 * Nobody knows how far the agent came with the first message of a task. Changed and sent again, it might do the
 * same work twice.
 */
function assertFirstTurnConfirmed({ errorCode }: TurnInputRow): void {
  if (errorCode !== 'first_turn_stop_unconfirmed') return;
  throw new AgentCapabilityError(
    'CAPABILITY_UNAVAILABLE',
    'First turn outcome is unconfirmed; check the conversation before sending again',
  );
}

export const turnInputRepository = new TurnInputRepository();
