import { CodedError } from '#shared/errors.ts';

export type LocalIdentityErrorCode =
  | 'IDENTITY_REQUIRED'
  | 'IDENTITY_UNVERIFIED'
  | 'IDENTITY_SWITCHING'
  | 'IDENTITY_ACCESS_DENIED'
  | 'IDENTITY_MIGRATION_PENDING'
  | 'IDENTITY_RESTART_REQUIRED'
  | 'IDENTITY_AUTHORIZATION_PAUSED'
  | 'IDENTITY_SCOPE_STALE'
  | 'IDENTITY_OWNER_MISMATCH';

export class LocalIdentityError extends CodedError {
  declare readonly code: LocalIdentityErrorCode;

  constructor(code: LocalIdentityErrorCode, restartReason?: string) {
    super(
      code,
      restartReason ? { details: { kind: 'local_identity', reason: restartReason } } : {},
    );
  }
}
