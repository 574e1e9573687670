import { CodedError, type ErrorCode } from '#shared/errors.ts';

/** Reports that data is unsafe to claim or has changed since the claim began. */
export class IdentityClaimError extends CodedError {}

/** Reports an entry of the source that a claim must not follow. The code says why. */
export function unsafeSourceError(code: ErrorCode, file: string, syscall = 'lstat'): Error {
  const error = new IdentityClaimError(code, { message: 'CLAIM_SOURCE_UNSAFE' });
  return Object.assign(error, { path: file, syscall });
}
