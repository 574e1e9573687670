import { CodedError } from '#shared/errors.ts';

/** Reports that data is unsafe to claim or has changed since the claim began. */
export class IdentityClaimError extends CodedError {}
