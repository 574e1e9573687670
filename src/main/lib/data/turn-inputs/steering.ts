import type { StoredMessage } from '../messages/stored-message.ts';
import { getMessageById } from '../messages/message-lookups.ts';
import { updateMessageMetadata } from '../messages/message-writes.ts';
import { assertSubChatIdentityAccess, identityTransaction } from '../ownership.ts';
import {
  bumpQueueVersion,
  clearPauseIfQueueEmpty,
  pauseQueue,
  readQueueRecord,
  updateQueueRecord,
} from './queue-record.ts';
import {
  changeTurnInput,
  finishTurnInput,
  readTurnInput,
  readTurnInputIn,
} from './turn-input-rows.ts';
import { EDITABLE_QUEUE_STATES, type TurnInputRow } from './turn-input.ts';

// Steering has three steps: the input is offered to the running turn, the turn accepts and stores it as a
// message, and the turn later reports whether the agent saw it. The message's metadata tells pages the current
// step.

/** Stored as `delivery` in the metadata of a steered message. */
export interface SteerDelivery {
  kind: 'steer';
  status: 'accepted' | 'dispatched' | 'handled' | 'unhandled';
  targetTurnId: string | null;
  /** The version of the input that this record reflects. */
  revision: number;
  presentationRevision: number;
  errorCode?: string;
}

/** Offers a queued input to the running turn. Call it through the repository, which checks the edit lock. */
export function steerQueuedInput(
  inputId: string,
  targetTurnId: string,
  steerOrigin = 'follow-up',
): boolean {
  return identityTransaction(() => {
    const row = readTurnInput(inputId);
    if (!row || !EDITABLE_QUEUE_STATES.includes(row.state)) return false;
    changeTurnInput(row, { state: 'steering', targetTurnId, steerOrigin });
    bumpQueueVersion(row.subChatId);
    return true;
  });
}

/**
 * Records that the turn accepted the input. Call it in the transaction that stores the message. Throws if the input
 * has returned to the queue.
 */
export function markSteerAccepted(inputId: string, acceptedSequence: number): void {
  const row = readTurnInputIn('steering', inputId);
  if (!row) throw new Error('The input is no longer offered to a turn');
  const accepted = changeTurnInput(row, { state: 'steer_accepted', acceptedSequence });
  updateSteerDelivery(accepted, 'accepted', accepted.version);
  bumpQueueVersion(row.subChatId);
}

/** Returns an input that the turn refused to the queue. */
export function rejectSteer(inputId: string, errorCode: string, errorMessage: string): void {
  changeInState('steering', inputId, (row) => {
    returnToQueue(row, errorCode, errorMessage);
    if (errorCode === 'attachment_unsupported_format') {
      pauseQueue(row.subChatId, { reason: 'start_failed', blockedMessageId: row.id });
    } else {
      clearPauseIfQueueEmpty(row.subChatId);
    }
  });
}

/** Records why a queued input was not steered. */
export function markQueuedReason(inputId: string, errorCode: string, errorMessage: string): void {
  changeInState('queued', inputId, (row) => {
    changeTurnInput(row, { errorCode, errorMessage });
    bumpQueueVersion(row.subChatId);
  });
}

/** Records that the message was sent to the model. */
export function markSteerHandedOff(inputId: string): void {
  changeInState('steer_accepted', inputId, (row) => {
    if (row.handedOffAt || row.targetTurnCompletedAt) return;
    updateSteerDelivery(row, 'dispatched');
    changeTurnInput(row, { handedOffAt: new Date() });
  });
}

export function markSteerHandled(inputId: string): void {
  changeInState('steer_accepted', inputId, (row) => {
    updateSteerDelivery(row, 'handled');
    finishTurnInput(row, 'consumed');
  });
}

/** Records that the turn ended before the agent saw the message. */
export function markSteerUnhandled(inputId: string, errorCode: string, errorMessage: string): void {
  changeInState('steer_accepted', inputId, (row) => {
    endUnhandledSteer(row, errorCode, errorMessage);
  });
}

/** Returns a counter that increases whenever the displayed state of a steered message changes. */
export function getSteerPresentationVersion(subChatId: string): number {
  assertSubChatIdentityAccess(subChatId);
  return readQueueRecord(subChatId).steerPresentationVersion ?? 0;
}

export function returnToQueue(row: TurnInputRow, errorCode: string, errorMessage: string): void {
  const state = row.steerOrigin === 'default' ? 'steer_failed' : 'queued';
  changeTurnInput(row, { state, targetTurnId: null, errorCode, errorMessage });
  bumpQueueVersion(row.subChatId);
}

export function endUnhandledSteer(
  row: TurnInputRow,
  errorCode: string,
  errorMessage: string,
): void {
  updateSteerDelivery(row, 'unhandled', row.version + 1, errorCode);
  finishTurnInput(row, 'steer_unhandled', { errorCode, errorMessage });
  bumpQueueVersion(row.subChatId);
  clearPauseIfQueueEmpty(row.subChatId);
}

/** Returns the stored message of an accepted input. */
export function findSteeredMessage(row: TurnInputRow): StoredMessage | undefined {
  const message = getMessageById(row.subChatId, row.messageId);
  const isItsPlace = row.acceptedSequence === null || row.acceptedSequence === message?.sequence;
  return isItsPlace ? message : undefined;
}

function changeInState(
  state: TurnInputRow['state'],
  inputId: string,
  change: (row: TurnInputRow) => void,
): void {
  identityTransaction(() => {
    const row = readTurnInputIn(state, inputId);
    if (row) change(row);
  });
}

/**
 * Updates a message's delivery record. It runs before the row changes, so `revision` is the row's next version.
 */
function updateSteerDelivery(
  row: TurnInputRow,
  status: SteerDelivery['status'],
  revision = row.version + 1,
  errorCode?: string,
): void {
  const message = findSteeredMessage(row);
  const known = message?.metadata.delivery as SteerDelivery | undefined;
  if (!message || (known && known.targetTurnId !== row.targetTurnId)) return;
  const presentationRevision = getSteerPresentationVersion(row.subChatId) + 1;
  updateQueueRecord(row.subChatId, (record) => {
    record.steerPresentationVersion = presentationRevision;
  });
  const delivery: SteerDelivery = {
    kind: 'steer',
    status,
    targetTurnId: row.targetTurnId,
    revision,
    presentationRevision,
    ...(errorCode && { errorCode }),
  };
  updateMessageMetadata({
    subChatId: row.subChatId,
    messageId: row.messageId,
    metadata: { ...message.metadata, delivery },
  });
}
