import { CodedError } from '#shared/errors.ts';
import { IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';

const LOCAL_IDENTITY_PHASE_RESTRICTION_CODE = 'LOCAL_IDENTITY_PHASE_RESTRICTED';

/** An operation that still uses storage shared by all identities. */
type RestrictedCapability =
  | 'agent.pendingCompletions'
  | 'agents.legacySharedStorage'
  | 'commands.legacySharedStorage'
  | 'debug.openProjectDataDir'
  | 'files.writePastedText'
  | 'window.navigation-view';

export class LocalIdentityPhaseRestrictionError extends CodedError {
  readonly phase = '1A';
  readonly capability: RestrictedCapability;

  constructor(capability: RestrictedCapability) {
    const reason = LOCAL_IDENTITY_PHASE_RESTRICTION_CODE;
    const details = { kind: 'local_identity_phase', reason, phase: '1A', capability };
    super(reason, { details: Object.freeze(details) });
    this.capability = capability;
  }
}

/** Returns why the operation is closed, or undefined in an installation whose accounts share their data. */
export function findPhaseRestriction(
  capability: RestrictedCapability,
  isIdentityMode = IS_LOCAL_IDENTITY_PHASE1A,
): LocalIdentityPhaseRestrictionError | undefined {
  return isIdentityMode ? new LocalIdentityPhaseRestrictionError(capability) : undefined;
}

/** Throws `LocalIdentityPhaseRestrictionError` if the operation is closed. */
export function rejectInLocalIdentityPhase1A(
  capability: RestrictedCapability,
  isIdentityMode?: boolean,
): void {
  const restriction = findPhaseRestriction(capability, isIdentityMode);
  if (restriction) throw restriction;
}
