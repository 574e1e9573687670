import { classifyNetworkError, type NetworkErrorType } from '#main/lib/network/network-error.ts';
import { CodedError } from '#shared/errors.ts';

export type AuthErrorCode =
  /** The account service refuses the token, or nobody is signed in. */
  | 'UNAUTHORIZED'
  /** Only the user can go on, by signing in again. */
  | 'REAUTH_REQUIRED'
  /** The account service refuses the authorisation code or the refresh token. */
  | 'INVALID_GRANT'
  | 'INVALID_PAT'
  | 'MALFORMED_RESPONSE'
  | 'SERVER_ERROR'
  | 'NETWORK'
  /** By the user, by a later attempt, or because nobody finished it. */
  | 'LOGIN_CANCELLED'
  | 'IDENTITY_SELECTION_REQUIRED'
  | 'IDENTITY_MISMATCH'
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

interface AuthErrorOptions extends AuthErrorDiagnostics {
  /** What the page offers with "REAUTH_REQUIRED". */
  recovery?: string;
  cause?: unknown;
}

/** Every failure of the account that reaches a page; `describeAuthFailure` has its text. */
export class AuthError extends CodedError implements AuthErrorDiagnostics {
  declare readonly code: AuthErrorCode;
  readonly operation?: string;
  readonly status?: number;
  readonly serverErrorCode?: string;
  readonly requestId?: string;
  readonly retryAfterMs?: number;
  readonly networkErrorType?: NetworkErrorType;

  constructor(code: AuthErrorCode, message: string, options: AuthErrorOptions = {}) {
    const { cause, recovery, ...diagnostics } = options;
    const offer = code === 'REAUTH_REQUIRED' && recovery ? { recovery } : {};
    super(code, { details: Object.freeze({ kind: 'auth', reason: code, ...offer }), cause });
    this.message = message;
    Object.assign(this, diagnostics);
  }
}

/** For a request that got no answer. */
export function networkFailure(operation: string, cause: unknown): AuthError {
  const { type: networkErrorType, rawMessage } = classifyNetworkError(cause);
  return new AuthError('NETWORK', rawMessage, { operation, networkErrorType, cause });
}
