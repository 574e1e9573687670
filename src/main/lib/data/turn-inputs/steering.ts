import { identityTransaction } from '../ownership.ts';
import { bumpQueueVersion, clearPauseIfQueueEmpty } from './queue-record.ts';
import { changeTurnInput, finishTurnInput, readTurnInput } from './turn-input-rows.ts';
import { EDITABLE_QUEUE_STATES, type TurnInputRow } from './turn-input.ts';

// An input that joins a running turn: it is offered to the turn, the turn accepts it and has it stored as a
// message, and later says whether the agent has seen it.

/** Offers a waiting input to the running turn. */
export function steerQueuedInput(inputId: string, targetTurnId: string): boolean {
  return identityTransaction(() => {
    const row = readTurnInput(inputId);
    if (!row || !EDITABLE_QUEUE_STATES.includes(row.state)) return false;
    changeTurnInput(row, { state: 'steering', targetTurnId });
    bumpQueueVersion(row.subChatId);
    return true;
  });
}

/** The turn took the input. Called in the transaction that stores its message. */
export function markSteerAccepted(inputId: string): void {
  identityTransaction(() => {
    const row = readTurnInput(inputId);
    if (row?.state !== 'steering') return;
    changeTurnInput(row, { state: 'steer_accepted' });
    bumpQueueVersion(row.subChatId);
  });
}

export function markSteerHandled(inputId: string): void {
  identityTransaction(() => {
    const row = readTurnInput(inputId);
    if (row?.state === 'steer_accepted') finishTurnInput(row, 'consumed');
  });
}

/**
 * The turn did not take the input, or ended before the agent had seen it. It waits for its own turn, unless it
 * stands in the history already.
 */
export function rejectSteer(inputId: string, errorCode: string, errorMessage: string): void {
  identityTransaction(() => {
    const row = readTurnInput(inputId);
    if (row) endSteer(row, { errorCode, errorMessage });
  });
}

export function endSteer(
  row: TurnInputRow,
  reason: Pick<TurnInputRow, 'errorCode' | 'errorMessage'>,
): void {
  if (row.state === 'steering') {
    changeTurnInput(row, { ...reason, state: 'queued', targetTurnId: null });
  } else if (row.state === 'steer_accepted') {
    finishTurnInput(row, 'steer_unhandled', reason);
  } else {
    return;
  }
  bumpQueueVersion(row.subChatId);
  clearPauseIfQueueEmpty(row.subChatId);
}
