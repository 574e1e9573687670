import * as oauth from 'oauth4webapi';
import { AuthError, networkFailure } from '#main/auth/auth-error.ts';
import { retryAfterMs } from '#main/lib/config/product-api/send-request.ts';
import { errorMessage } from '#shared/errors.ts';

/** Refuses the answers of a service that cannot work right now, whatever they hold. */
export function assertAnswered({ status, headers }: Response, operation: string): void {
  if (status < 500 && status !== 429) return;
  const diagnostics = { operation, status, retryAfterMs: retryAfterMs(headers) };
  throw new AuthError('SERVER_ERROR', `The sign-in service answers ${status}`, diagnostics);
}

/** What went wrong between us and the sign-in service, as people can be told. */
export function toAuthError(error: unknown, operation: string): AuthError {
  if (error instanceof AuthError) return error;
  if (error instanceof oauth.ResponseBodyError) {
    const code = error.error === 'invalid_grant' ? 'INVALID_GRANT' : 'SERVER_ERROR';
    const { status, error: serverErrorCode } = error;
    return new AuthError(code, error.message, { operation, status, serverErrorCode, cause: error });
  }
  if (error instanceof oauth.AuthorizationResponseError) {
    const code = error.error === 'access_denied' ? 'LOGIN_CANCELLED' : 'SERVER_ERROR';
    const { error: serverErrorCode } = error;
    return new AuthError(code, error.message, { operation, serverErrorCode, cause: error });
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
