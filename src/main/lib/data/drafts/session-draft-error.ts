import { CodedError } from '#shared/errors.ts';

export type SessionDraftErrorCode =
  | 'DRAFT_IDENTITY_MISMATCH'
  | 'DRAFT_INACTIVE'
  | 'DRAFT_WINDOW_MISMATCH'
  | 'DRAFT_TARGET_CONFLICT'
  | 'SUBMISSION_CONFLICT';

export class SessionDraftError extends CodedError {
  constructor(code: SessionDraftErrorCode, reason: string) {
    super(code, { details: { kind: 'session-draft', reason } });
  }
}

export function draftInactive(
  reason = 'Session draft is not available for this operation',
): SessionDraftError {
  return new SessionDraftError('DRAFT_INACTIVE', reason);
}

export function windowMismatch(reason: string): SessionDraftError {
  return new SessionDraftError('DRAFT_WINDOW_MISMATCH', reason);
}

export function targetConflict(reason: string): SessionDraftError {
  return new SessionDraftError('DRAFT_TARGET_CONFLICT', reason);
}

export function submissionConflict(reason: string): SessionDraftError {
  return new SessionDraftError('SUBMISSION_CONFLICT', reason);
}
