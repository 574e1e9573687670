import { getChatIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type {
  FollowUpMode,
  TurnInputQueueItem,
  TurnInputQueueSnapshot,
} from '#shared/chat-session/turn-queue.ts';
import { nameOfQueuedEdit } from '#shared/chats/kept-texts.ts';
import { CodedError } from '#shared/errors.ts';
import { isFromUser, type TurnInputSource, type TurnInputState } from '#shared/turn-inputs.ts';
import { getDatabase, prepared } from '../db/database.ts';
import { removeKeptText } from '../drafts/kept-texts.ts';
import { assertSubChatIdentityAccess, identityTransaction } from '../ownership.ts';
import {
  bumpQueueVersion,
  clearPauseIfQueueEmpty,
  endPause,
  listVisibleInputs,
  pauseQueue,
  readQueueRecord,
  updateQueueRecord,
} from './queue-record.ts';
import { QueuedEdits } from './queued-edits.ts';
import { recoverInterruptedTransitions } from './recovery.ts';
import { agentTurnInputs } from './schema.ts';
import { resolveTurnInputReorderUpdates } from './reorder.ts';
import { runningTurnPolicy } from './steering-admission.ts';
import { steerQueuedInput } from './steering.ts';
import { consumeStoppedFirstTurn } from './stopped-first-turns.ts';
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

/** Returns whether a queued input may start now. It runs inside the claim's transaction. */
export type StartGate = (params: TurnInputParams) => boolean;

/**
 * The durable queue of each conversation. An accepted input survives crashes until it starts a turn or is
 * removed. A transition from the wrong state does nothing and returns false.
 */
export class TurnInputRepository {
  readonly edits = new QueuedEdits();

  /** Appends an input. Repeating the same request changes nothing. */
  submit(input: {
    params: TurnInputParams;
    requestDigest: string;
    source: TurnInputSource;
    /** The default lets the input be steered into a running turn if the conversation is set to do so. */
    deliveryPolicy?: string;
  }): void {
    const { params, requestDigest, source, deliveryPolicy } = input;
    const { chatId, subChatId, userMessageId, restoredFirstTurn } = params;
    identityTransaction(() => {
      const known = readTurnInput(userMessageId, subChatId);
      if (known) {
        if (readContent(known).requestDigest === requestDigest) return;
        throw new CodedError('IDEMPOTENCY_CONFLICT');
      }
      assertSubChatIdentityAccess(subChatId, getChatIdentityScope(), chatId);
      if (restoredFirstTurn) consumeStoppedFirstTurn({ chatId, subChatId, ...restoredFirstTurn });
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
      items: listVisibleInputs(subChatId).map((row) => toQueueItem(row, this.edits.isHeld(row))),
    };
  }

  setFollowUpMode(subChatId: string, followUpMode: FollowUpMode): void {
    identityTransaction(() => {
      assertSubChatIdentityAccess(subChatId);
      bumpQueueVersion(subChatId, (record) => (record.followUpMode = followUpMode));
    });
  }

  /**
   * Claims the first input to start its turn. It never skips an input that is being edited or that `canStart` holds
   * back, and takes a paused one only on resume. Inputs for the turn that has just ended are discarded. End the claim with
   * `markConsumed` or `markStartFailed`.
   */
  claimNext(subChatId: string, canStart?: StartGate): TurnInputQueueItem | null {
    return identityTransaction(() => {
      assertSubChatIdentityAccess(subChatId);
      this.#discardSteersOfEndedTurn(subChatId);
      const waiting = listVisibleInputs(subChatId);
      const isResuming = readQueueRecord(subChatId).queuePause?.resumingMessageId !== undefined;
      // The inputs behind a resumed one stay paused until it has started.
      if (isResuming && waiting.some(({ state }) => state === 'starting')) return null;
      const head = isResuming
        ? waiting.find(({ state }) => EDITABLE_QUEUE_STATES.includes(state))
        : waiting.find(({ state, blockedByPause }) => state === 'queued' && !blockedByPause);
      if (!head || this.edits.isHeld(head)) return null;
      if (canStart && !canStart(readContent(head).params)) return null;
      if (isResuming) this.#resumeWith(head);
      return this.#claim(head);
    });
  }

  /** Claims a specific input, wherever it is in the queue, for "Send now". */
  claimSpecific(subChatId: string, inputId: string): TurnInputQueueItem | null {
    return identityTransaction(() => {
      const row = readTurnInput(inputId, subChatId);
      if (!row || this.edits.isHeld(row) || !EDITABLE_QUEUE_STATES.includes(row.state)) return null;
      return this.#claim(row);
    });
  }

  /** Resumes a paused queue. The inputs behind the first stay paused until it has started. */
  requestResume(subChatId: string): void {
    identityTransaction(() => {
      assertSubChatIdentityAccess(subChatId);
      const head = listVisibleInputs(subChatId).find(({ blockedByPause }) => blockedByPause);
      if (head) this.#resumeWith(head);
      else clearPauseIfQueueEmpty(subChatId);
    });
  }

  claimHeadForResume(subChatId: string, canStart?: StartGate): TurnInputQueueItem | null {
    const { queuePause } = readQueueRecord(subChatId);
    return queuePause?.resumingMessageId ? this.claimNext(subChatId, canStart) : null;
  }

  /** Records that a claimed input has started its turn. */
  markConsumed(inputId: string): boolean {
    return this.#endClaim(inputId, (row) => {
      finishTurnInput(row, 'consumed', { handedOffAt: new Date() });
      const { queuePause } = readQueueRecord(row.subChatId);
      if (queuePause?.resumingMessageId === row.id) endPause(row.subChatId);
      bumpQueueVersion(row.subChatId);
      clearPauseIfQueueEmpty(row.subChatId);
    });
  }

  /** Records that a claimed input failed to start, and pauses the queue until the user acts. */
  markStartFailed(inputId: string, message: string, code = 'start_failed'): boolean {
    return this.#endClaim(inputId, (row) => {
      changeTurnInput(row, { state: 'start_failed', errorCode: code, errorMessage: message });
      pauseQueue(row.subChatId, { reason: 'start_failed', blockedMessageId: row.id });
    });
  }

  /** Pauses the queue after a stop. Returns whether any input was waiting. */
  pauseForUserStop(subChatId: string): boolean {
    return this.#pause(subChatId, { reason: 'user_stop' }, true);
  }

  /**
   * Pauses the queue, because queued inputs may depend on the failed answer. An earlier pause keeps its reason.
   */
  pauseForFailedTurn(subChatId: string): boolean {
    const { reason = 'turn_failed', blockedMessageId } =
      readQueueRecord(subChatId).queuePause ?? {};
    return this.#pause(subChatId, { reason, blockedMessageId });
  }

  /** Offers a queued input to the running turn. Returns false while it is being edited. */
  steerUnlessEdited(inputId: string, targetTurnId: string): boolean {
    return identityTransaction(() => {
      const row = readTurnInput(inputId);
      return (
        row !== undefined && !this.edits.isHeld(row) && steerQueuedInput(inputId, targetTurnId)
      );
    });
  }

  removeSessionInput(
    subChatId: string,
    inputId: string,
    options: { expectedVersion?: number; ownerRunId?: string; allowStarting?: boolean } = {},
  ): boolean {
    return identityTransaction(() => {
      const row = readTurnInput(inputId, subChatId);
      if (!row || this.edits.isLocked(row)) return false;
      const { expectedVersion = row.version, ownerRunId, allowStarting } = options;
      const isRemovable =
        EDITABLE_QUEUE_STATES.includes(row.state) || (allowStarting && row.state === 'starting');
      if (!isRemovable || expectedVersion !== row.version) return false;
      if (ownerRunId && ownerRunId !== readContent(row).params.ownerRunId) return false;
      finishTurnInput(row, 'removed');
      removeKeptText(nameOfQueuedEdit(inputId));
      bumpQueueVersion(subChatId);
      clearPauseIfQueueEmpty(subChatId);
      return true;
    });
  }

  /** Pauses what the user has written to a task that goes to the trash. Other senders wait for an outcome. */
  holdInTrash(subChatId: string): void {
    identityTransaction(() => {
      this.clear(subChatId, ({ source }) => !isFromUser(source));
      this.pauseForUserStop(subChatId);
    });
  }

  /** Removes all queued inputs, or those that match, and returns how many there were. */
  clear(subChatId: string, isMatch: (row: TurnInputRow) => boolean = () => true): number {
    return identityTransaction(() => {
      assertSubChatIdentityAccess(subChatId);
      const waiting = listVisibleInputs(subChatId).filter(isMatch);
      for (const row of waiting) {
        finishTurnInput(row, 'removed');
        removeKeptText(nameOfQueuedEdit(row.id));
      }
      if (waiting.length > 0) bumpQueueVersion(subChatId);
      clearPauseIfQueueEmpty(subChatId);
      this.edits.end(subChatId);
      return waiting.length;
    });
  }

  /** Reorders the reorderable inputs. Returns false if the queue has changed since `expectedQueueVersion`. */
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

  /** Returns the number of queued inputs in each of the identity's conversations. */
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
   * Repairs transitions that a shutdown interrupted, and pauses the inputs that waited for the interrupted turn.
   * Call it only while the conversation is idle.
   */
  recoverInterruptedTurnInputs(subChatId: string): boolean {
    const isRecovered = recoverInterruptedTransitions(subChatId);
    const inputs = listVisibleInputs(subChatId);
    const waits = inputs.some(
      ({ state, blockedByPause, source }) =>
        source === 'desktop' && state === 'queued' && !blockedByPause,
    );
    if (!waits || inputs.some((row) => this.edits.isHeld(row))) return isRecovered;
    return this.pauseForFailedTurn(subChatId);
  }

  #discardSteersOfEndedTurn(subChatId: string): void {
    const late = listVisibleInputs(subChatId).filter(
      ({ deliveryPolicy, state }) =>
        deliveryPolicy === runningTurnPolicy && EDITABLE_QUEUE_STATES.includes(state),
    );
    if (late.length === 0) return;
    for (const row of late) finishTurnInput(row, 'removed');
    bumpQueueVersion(subChatId);
    clearPauseIfQueueEmpty(subChatId);
  }

  #pause(subChatId: string, pause: Parameters<typeof pauseQueue>[1], holdsAll = false): boolean {
    return identityTransaction(() => {
      assertSubChatIdentityAccess(subChatId);
      const isHeld = ({ source }: TurnInputRow) => holdsAll || source === 'desktop';
      if (!listVisibleInputs(subChatId).some(isHeld)) return false;
      pauseQueue(subChatId, pause, holdsAll);
      return true;
    });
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

export const turnInputRepository = new TurnInputRepository();
