import { CodedError } from '#shared/errors.ts';
import { IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';

const LOCAL_IDENTITY_PHASE_RESTRICTION_CODE = 'LOCAL_IDENTITY_PHASE_RESTRICTED';

/** An operation that still uses storage shared by all identities. */
type RestrictedCapability =
  | 'agent.pendingCompletions'
  | 'agents.legacySharedStorage'
  | 'chats.searchChatsByContent'
  | 'commands.legacySharedStorage'
  | 'cron.refreshAfterMigration'
  | 'debug.openProjectDataDir'
  | 'files.writePastedText'
  | 'mcp.cron'
  | 'startup.cleanupStaleRunningTasks'
  | 'window.navigation-view'
  | 'window.previewChatArtifact';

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

/** Throws `LocalIdentityPhaseRestrictionError` if identities are isolated from each other. */
export function rejectInLocalIdentityPhase1A(
  capability: RestrictedCapability,
  isIsolated = IS_LOCAL_IDENTITY_PHASE1A,
): void {
  if (isIsolated) throw new LocalIdentityPhaseRestrictionError(capability);
}
