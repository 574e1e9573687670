import { CodedError } from '#shared/errors.ts';

/** A submission that the market cannot take, or an answer of the market that cannot be used. */
export class PublicSkillSubmissionError extends CodedError {
  readonly reason: string;

  constructor(
    reason: 'invalid_submission_form' | 'invalid_submission_response' | 'action_unavailable',
    details: Record<string, string> = {},
  ) {
    super('PUBLIC_SKILL_SUBMISSION_FAILED', { details: { reason, ...details } });
    this.reason = reason;
  }
}

/** The market refused a request. */
export class PublicSkillClientHttpError extends CodedError {
  readonly status: number;

  constructor(status: number, cause: { requestId?: string; businessCode?: string | number }) {
    const { requestId, businessCode } = cause;
    super('PUBLIC_SKILL_API_ERROR', {
      message: `Public skill API returned ${status}`,
      details: {
        httpStatus: String(status),
        ...(requestId && { requestId }),
        ...(businessCode !== undefined && { businessCode: String(businessCode) }),
        reason: businessCode === 'INVALID_CATEGORY' ? 'invalid_category' : 'api_error',
      },
      cause,
    });
    this.status = status;
  }
}

type RecordContext = 'my_skill' | 'public_listing_preview';

/** A record of the market is malformed. */
export class PublicSkillClientError extends CodedError {
  readonly context: RecordContext;

  constructor(context: RecordContext) {
    super('PUBLIC_SKILL_RECORD_INVALID', { details: { reason: context } });
    this.context = context;
  }
}
