import { classifyNetworkError, type NetworkErrorType } from '#main/lib/network/network-error.ts';
import { CodedError } from '#shared/errors.ts';

export type AuthErrorCode =
  /** The account service refuses the token. */
  | 'UNAUTHORIZED'
  /** It refuses the authorisation code or the refresh token. */
  | 'INVALID_GRANT'
  | 'MALFORMED_RESPONSE'
  | 'SERVER_ERROR'
  | 'NETWORK'
  /** By the user, by a later attempt, or because nobody finished it. */
  | 'LOGIN_CANCELLED'
  | 'AUTH_STORAGE_FAILED'
  | 'AUTH_CREDENTIAL_DELETE_FAILED'
  | 'IDENTITY_CREDENTIAL_ENCRYPTION_UNAVAILABLE';

export interface AuthErrorDiagnostics {
  /** What the account service was asked for. */
  operation?: string;
  status?: number;
  serverErrorCode?: string;
  requestId?: string;
  retryAfterMs?: number;
  networkErrorType?: NetworkErrorType;
}

/** Every failure of the account that reaches a page; `describeAuthFailure` has its text. */
export class AuthError extends CodedError {
  declare readonly code: AuthErrorCode;
  readonly diagnostics: AuthErrorDiagnostics;

  constructor(
    code: AuthErrorCode,
    message: string,
    options: AuthErrorDiagnostics & { cause?: unknown } = {},
  ) {
    const { cause, ...diagnostics } = options;
    super(code, { details: { kind: 'auth', reason: code }, cause });
    this.message = message;
    this.diagnostics = diagnostics;
  }
}

/** For a request that got no answer. */
export function networkFailure(operation: string, cause: unknown): AuthError {
  const { type: networkErrorType, rawMessage } = classifyNetworkError(cause);
  return new AuthError('NETWORK', rawMessage, { operation, networkErrorType, cause });
}
