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

/** For what worked on data that all accounts shared and is closed since each identity has its own. */
export class LocalIdentityPhaseRestrictionError extends CodedError {
  constructor(capability: string) {
    const reason = 'LOCAL_IDENTITY_PHASE_RESTRICTED';
    super(reason, { details: { kind: 'local_identity_phase', reason, phase: '1A', capability } });
  }
}
