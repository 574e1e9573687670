import type { StoredMessage } from '../messages/stored-message.ts';
import { getMessageById } from '../messages/message-lookups.ts';
import { updateMessageMetadata } from '../messages/message-writes.ts';
import { assertSubChatIdentityAccess, identityTransaction } from '../ownership.ts';
import { assertAnnotationHandoff } from './annotation-handoff.ts';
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

// An input that joins a running turn: it is offered to the turn, the turn accepts it and has it stored as a
// message, and later says whether the agent has seen it. The message tells the pages how far that has come.

/** Kept as `delivery` in the metadata of a message that joined a running turn. */
export interface SteerDelivery {
  kind: 'steer';
  status: 'accepted' | 'dispatched' | 'handled' | 'unhandled';
  targetTurnId: string | null;
  /** The version of the input that this stands for. */
  revision: number;
  presentationRevision: number;
  errorCode?: string;
}

/** Offers a waiting input to the running turn. One of origin "default" waits for the user if that fails. */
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

/** The turn took the input. Called in the transaction that stores its message at this place. */
export function markSteerAccepted(inputId: string, acceptedSequence: number): void {
  changeInState('steering', inputId, (row) => {
    const accepted = changeTurnInput(row, { state: 'steer_accepted', acceptedSequence });
    updateSteerDelivery(accepted, 'accepted', accepted.version);
    bumpQueueVersion(row.subChatId);
  });
}

/** The turn refused the input. */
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

/** Says why a waiting input did not join the turn. */
export function markQueuedReason(inputId: string, errorCode: string, errorMessage: string): void {
  changeInState('queued', inputId, (row) => {
    changeTurnInput(row, { errorCode, errorMessage });
    bumpQueueVersion(row.subChatId);
  });
}

/** The message is on its way to the model. */
export function markSteerHandedOff(inputId: string): void {
  changeInState('steer_accepted', inputId, (row) => {
    if (row.handedOffAt || row.targetTurnCompletedAt) return;
    updateSteerDelivery(row, 'dispatched');
    changeTurnInput(row, { handedOffAt: new Date() });
  });
}

export function markSteerHandled(inputId: string): void {
  changeInState('steer_accepted', inputId, (row) => {
    assertAnnotationHandoff(row);
    updateSteerDelivery(row, 'handled');
    finishTurnInput(row, 'consumed');
  });
}

/** The turn ended before the agent had seen the message. */
export function markSteerUnhandled(inputId: string, errorCode: string, errorMessage: string): void {
  changeInState('steer_accepted', inputId, (row) => {
    assertAnnotationHandoff(row);
    endUnhandledSteer(row, errorCode, errorMessage);
  });
}

/** Grows each time a page must show another state of a message that joined a turn. */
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

/** The stored message of an input that a turn took. */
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

/** Called before the row changes, so the message names the version that the row is about to get. */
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
