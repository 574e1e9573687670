import type { Message } from '#shared/messages/message.ts';
import { findMessageById } from '../messages/message-lookups.ts';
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
// message, and later says whether the agent has seen it.

/** Offers a waiting input to the running turn. The origin "default" means that the user's setting did it. */
export function steerQueuedInput(
  inputId: string,
  steer: { targetTurnId: string; origin: string },
): boolean {
  return identityTransaction(() => {
    const row = readTurnInput(inputId);
    if (!row || !EDITABLE_QUEUE_STATES.includes(row.state)) return false;
    const { targetTurnId, origin } = steer;
    changeTurnInput(row, { state: 'steering', targetTurnId, steerOrigin: origin });
    bumpQueueVersion(row.subChatId);
    return true;
  });
}

/** The turn took the input, and its message is stored at this place. */
export function markSteerAccepted(inputId: string, acceptedSequence: number): void {
  changeInState('steering', inputId, (row) => {
    changeTurnInput(row, { state: 'steer_accepted', acceptedSequence });
    bumpQueueVersion(row.subChatId);
  });
}

/** The turn refused the input. It waits for its own turn, or for the user if the setting had sent it. */
export function rejectSteer(inputId: string, code: string, message: string): void {
  changeInState('steering', inputId, (row) => {
    const staysQueued = row.steerOrigin !== 'default' || code === 'runtime_capability_unavailable';
    changeTurnInput(row, {
      state: staysQueued ? 'queued' : 'steer_failed',
      targetTurnId: null,
      errorCode: code,
      errorMessage: message,
    });
    if (code === 'attachment_unsupported_format') {
      pauseQueue(row.subChatId, { reason: 'start_failed', blockedMessageId: row.id });
    } else {
      bumpQueueVersion(row.subChatId);
    }
  });
}

/** Says why a waiting input was not steered. */
export function markQueuedReason(inputId: string, code: string, message: string): void {
  changeInState('queued', inputId, (row) => {
    changeTurnInput(row, { errorCode: code, errorMessage: message });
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

export function markSteerUnhandled(inputId: string, code: string, message: string): void {
  changeInState('steer_accepted', inputId, (row) => {
    assertAnnotationHandoff(row);
    endUnhandledSteer(row, code, message);
  });
}

/** Grows each time a page must show another state of a steered message. */
export function getSteerPresentationVersion(subChatId: string): number {
  assertSubChatIdentityAccess(subChatId);
  return readQueueRecord(subChatId).steerPresentationVersion ?? 0;
}

export function endUnhandledSteer(row: TurnInputRow, code: string, message: string): void {
  updateSteerDelivery(row, 'unhandled', code);
  finishTurnInput(row, 'steer_unhandled', { errorCode: code, errorMessage: message });
  bumpQueueVersion(row.subChatId);
  clearPauseIfQueueEmpty(row.subChatId);
}

/** The stored message of a steered input, if the turn got so far. */
export function findSteeredMessage(row: TurnInputRow): Message | undefined {
  const message = findMessageById(row.subChatId, row.messageId);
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

/** Called before the row changes: the message names the version that the row is about to get. */
function updateSteerDelivery(
  row: TurnInputRow,
  status: 'dispatched' | 'handled' | 'unhandled',
  errorCode?: string,
): void {
  const message = findSteeredMessage(row);
  const delivery = message?.metadata.delivery as { targetTurnId?: string } | undefined;
  if (!message || delivery?.targetTurnId !== row.targetTurnId) return;
  const presentationRevision = getSteerPresentationVersion(row.subChatId) + 1;
  updateQueueRecord(row.subChatId, (record) => {
    record.steerPresentationVersion = presentationRevision;
  });
  updateMessageMetadata({
    subChatId: row.subChatId,
    messageId: row.messageId,
    metadata: {
      ...message.metadata,
      delivery: {
        kind: 'steer',
        status,
        targetTurnId: row.targetTurnId,
        revision: row.version + 1,
        presentationRevision,
        ...(errorCode && { errorCode }),
      },
    },
  });
}
