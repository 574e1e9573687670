import { CodedError } from '#shared/errors.ts';

export class SessionDraftError extends CodedError {
  constructor(
    code:
      | 'DRAFT_INACTIVE'
      | 'DRAFT_WINDOW_MISMATCH'
      | 'DRAFT_TARGET_CONFLICT'
      | 'SUBMISSION_CONFLICT',
    reason: string,
  ) {
    super(code, { details: { kind: 'session-draft', reason } });
  }
}

export function draftInactive(reason: string): SessionDraftError {
  return new SessionDraftError('DRAFT_INACTIVE', reason);
}

export function submissionConflict(reason: string): SessionDraftError {
  return new SessionDraftError('SUBMISSION_CONFLICT', reason);
}
