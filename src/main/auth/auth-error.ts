import { classifyNetworkError, type NetworkErrorType } from '#main/lib/network/network-error.ts';
import { CodedError } from '#shared/errors.ts';

export type AuthErrorCode =
  /** The account service refuses the token, or nobody is signed in. */
  | 'UNAUTHORIZED'
  /** The user has to sign in again. */
  | 'REAUTH_REQUIRED'
  /** The account service refuses the authorisation code or the refresh token. */
  | 'INVALID_GRANT'
  | 'INVALID_PAT'
  | 'MALFORMED_RESPONSE'
  | 'SERVER_ERROR'
  | 'NETWORK'
  /** The attempt was cancelled by the user, superseded by a later one, or timed out. */
  | 'LOGIN_CANCELLED'
  | 'IDENTITY_SELECTION_REQUIRED'
  | 'IDENTITY_MISMATCH'
  | 'AUTH_STORAGE_FAILED'
  | 'AUTH_CREDENTIAL_DELETE_FAILED'
  | 'IDENTITY_CREDENTIAL_ENCRYPTION_UNAVAILABLE';

export interface AuthErrorDiagnostics {
  /** The account operation that failed. */
  operation?: string;
  status?: number;
  serverErrorCode?: string;
  requestId?: string;
  retryAfterMs?: number;
  networkErrorType?: NetworkErrorType;
  /** The server's own explanation of the failure. */
  serverFailureReason?: string;
  /** The last state that the server reported while it was being polled. */
  lastServerState?: string;
}

interface AuthErrorOptions extends AuthErrorDiagnostics {
  /** The recovery action that the page offers for "REAUTH_REQUIRED". */
  recovery?: string;
  cause?: unknown;
}

/** The error of every account operation. `describeAuthFailure` returns the text for users. */
export class AuthError extends CodedError implements AuthErrorDiagnostics {
  declare readonly code: AuthErrorCode;
  readonly operation?: string;
  readonly status?: number;
  readonly serverErrorCode?: string;
  readonly requestId?: string;
  readonly retryAfterMs?: number;
  readonly networkErrorType?: NetworkErrorType;
  readonly serverFailureReason?: string;
  readonly lastServerState?: string;

  constructor(code: AuthErrorCode, message: string, options: AuthErrorOptions = {}) {
    const { cause, recovery, ...diagnostics } = options;
    const offer = code === 'REAUTH_REQUIRED' && recovery ? { recovery } : {};
    const details = Object.freeze({ kind: 'auth', reason: code, ...offer });
    super(code, { message, details, cause });
    Object.assign(this, diagnostics);
  }
}

/** Creates the error for a request that got no response. */
export function networkFailure(operation: string, cause: unknown): AuthError {
  const { type: networkErrorType, rawMessage } = classifyNetworkError(cause);
  return new AuthError('NETWORK', rawMessage, { operation, networkErrorType, cause });
}
