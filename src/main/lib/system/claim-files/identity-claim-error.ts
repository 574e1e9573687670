import { CodedError } from '#shared/errors.ts';

/** Data that cannot be taken over, or is not what it was when that began. */
export class IdentityClaimError extends CodedError {}
