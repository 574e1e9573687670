import { CodedError } from '#shared/errors.ts';

/** The codes of failures with the organisation's credential, and what may be said about them. */
const SAFE_ERROR_MESSAGES = {
  KPW_TOKEN_FETCH_ABORTED: 'The request for the organization’s credential was cancelled.',
  KPW_TOKEN_FETCH_TIMEOUT: 'The organization’s credential did not arrive in time.',
  KPW_TOKEN_FETCH_FAILED: 'The organization’s credential could not be fetched.',
  KPW_TOKEN_RESPONSE_INVALID: 'The service answered without a valid credential.',
  KPW_TOKEN_REJECTED: 'The service has refused the organization’s credential.',
  KPW_TOKEN_NOT_ROTATED: 'The service still issues a credential that was refused.',
  KPW_TOKEN_TTL_TOO_SHORT: 'The organization’s credential expires too soon.',
  KPW_IDENTITY_CHANGED: 'The account has changed. Try again.',
  KPW_MANAGED_PATH_UNAVAILABLE: 'The organization’s credential cannot be used here.',
} as const;

export type KpwManagedAuthErrorCode = keyof typeof SAFE_ERROR_MESSAGES;

/** A failure with the organisation's credential. Its message never holds a token, an address or a server's text. */
export class KpwManagedAuthError extends CodedError {
  declare readonly code: KpwManagedAuthErrorCode;
  readonly retryAfterMs?: number;

  constructor(code: KpwManagedAuthErrorCode, { retryAfterMs }: { retryAfterMs?: number } = {}) {
    super(code, { message: SAFE_ERROR_MESSAGES[code] });
    if (retryAfterMs !== undefined && Number.isFinite(retryAfterMs) && retryAfterMs >= 0) {
      this.retryAfterMs = retryAfterMs;
    }
  }

  toJSON(): object {
    const { name, code, message, retryAfterMs } = this;
    return { name, code, message, ...(retryAfterMs !== undefined && { retryAfterMs }) };
  }
}
