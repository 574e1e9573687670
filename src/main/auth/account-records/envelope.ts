import { AuthError } from '#main/auth/auth-error.ts';
import { isRecord } from '#shared/json.ts';

/** Returns the record inside a `data` envelope, which some deployments add. */
export function unwrap(response: unknown): unknown {
  return isRecord(response) && isRecord(response.data) ? response.data : response;
}

export function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

export function malformed(reason: string): AuthError {
  return new AuthError('MALFORMED_RESPONSE', reason);
}
