import { CodedError } from '#shared/errors.ts';
import type { localIdentityErrorCodes } from '#shared/identity.ts';

export type LocalIdentityErrorCode = (typeof localIdentityErrorCodes)[number];

export class LocalIdentityError extends CodedError {
  declare readonly code: LocalIdentityErrorCode;

  constructor(code: LocalIdentityErrorCode, restartReason?: string) {
    super(
      code,
      restartReason ? { details: { kind: 'local_identity', reason: restartReason } } : {},
    );
  }
}
