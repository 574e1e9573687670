type OperationState = 'accepted' | 'dispatching' | 'dispatched' | 'not_dispatched' | 'unknown';

/** Tells the caller how far its action has come. */
export interface OperationReceipt {
  operation_id: string;
  input_method: 'mouse' | 'keyboard' | 'wheel' | 'page';
  input_detail: string;
  /** False, because only the caller can tell whether the action had the effect that it wanted. */
  business_verified: boolean;
  /** Present if the action has opened a dialog for choosing files, which only the user can operate. */
  file_selection?: 'waiting_for_user';
  state: OperationState;
  reason: string | null;
  /** Whether the action has certainly had no effect, so that it can be repeated. */
  retry_safe: boolean;
}

export interface Operation {
  /** Tells a repeated request from another one with the same id. */
  fingerprint: string;
  receipt: OperationReceipt;
  expires: number;
}

/** Changes the state and keeps what the receipt says about the input. */
export function transition(
  operation: Operation,
  state: OperationState,
  reason = 'UI_ACTION_FAILED',
): void {
  const hasFailed = state === 'not_dispatched' || state === 'unknown';
  operation.receipt = {
    ...operation.receipt,
    state,
    reason: hasFailed ? reason : null,
    retry_safe: state === 'not_dispatched',
  };
}

/** An operation that goes on must not be forgotten, or a repeated request would act a second time. */
export function isSettled({ receipt }: Operation): boolean {
  return receipt.state !== 'accepted' && receipt.state !== 'dispatching';
}
