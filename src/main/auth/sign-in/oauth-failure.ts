import * as oauth from 'oauth4webapi';
import { AuthError, type AuthErrorCode, networkFailure } from '#main/auth/auth-error.ts';
import { retryAfterMs } from '#main/lib/config/product-api/send-request.ts';
import { errorMessage } from '#shared/errors.ts';

const codesByServerError = new Map<string, AuthErrorCode>([
  ['invalid_grant', 'INVALID_GRANT'],
  ['access_denied', 'LOGIN_CANCELLED'],
]);

/** Throws `SERVER_ERROR` for a 5xx or 429 response, whatever its body says. */
export function assertServiceAvailable({ status, headers }: Response, operation: string): void {
  if (status < 500 && status !== 429) return;
  const diagnostics = { operation, status, retryAfterMs: retryAfterMs(headers) };
  throw new AuthError('SERVER_ERROR', `The sign-in service returned ${status}`, diagnostics);
}

/** Converts a failure of an OAuth request to an `AuthError`. */
export function toAuthError(error: unknown, operation: string): AuthError {
  if (error instanceof AuthError) return error;
  if (
    error instanceof oauth.ResponseBodyError ||
    error instanceof oauth.AuthorizationResponseError
  ) {
    return new AuthError(codesByServerError.get(error.error) ?? 'SERVER_ERROR', error.message, {
      operation,
      status: 'status' in error ? error.status : undefined,
      serverErrorCode: error.error,
      serverFailureReason: error.error_description,
      cause: error,
    });
  }
  if (
    error instanceof oauth.OperationProcessingError ||
    error instanceof oauth.UnsupportedOperationError ||
    error instanceof oauth.WWWAuthenticateChallengeError
  ) {
    return new AuthError('MALFORMED_RESPONSE', errorMessage(error), { operation, cause: error });
  }
  return networkFailure(operation, error);
}
