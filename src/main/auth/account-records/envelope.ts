import { AuthError } from '#main/auth/auth-error.ts';
import { isRecord } from '#shared/json.ts';

/** Some deployments of the account service put the record into an envelope. */
export function unwrap(answer: unknown): unknown {
  return isRecord(answer) && isRecord(answer.data) ? answer.data : answer;
}

export function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

export function malformed(reason: string): AuthError {
  return new AuthError('MALFORMED_RESPONSE', reason);
}
