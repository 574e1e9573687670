import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { getTrackingUserAttributes } from '#main/lib/observability/tracking-user.ts';
import type { ModeSnapshot } from '#shared/profile/override-payload.ts';
import { getProfileOverrideService } from './profile-override.ts';

/** Says which identity and mode a page showed when it reported an event. */
type TrackingStamp = Pick<ModeSnapshot, 'identityScope' | 'identityEpoch' | 'snapshotRevision'>;

interface TrackingGuardDeps {
  accounts: Pick<AuthManager, 'captureAuthOperationIdentity' | 'getUser'>;
  readSnapshot: () => TrackingStamp;
  readTrackingUserId: () => string | undefined;
}

function getApplicationDeps(): TrackingGuardDeps {
  return {
    accounts: getAuthManagerV2(),
    readSnapshot: () => getProfileOverrideService().getCurrentPayload().snapshot,
    readTrackingUserId: () => getTrackingUserAttributes().user_id,
  };
}

/**
 * Returns a check that holds while a page's event still belongs to the signed-in identity, or undefined if the
 * event must be refused. Run the check again just before delivery.
 */
export function captureRendererTrackingGuard(
  stamp: TrackingStamp | undefined,
  identity: { nuvikwork_uid: string; org_id: string },
  { accounts, readSnapshot, readTrackingUserId } = getApplicationDeps(),
): (() => boolean) | undefined {
  const isSameSession = accounts.captureAuthOperationIdentity();
  if (!stamp || !isSameSession) return undefined;
  const isCurrent = (): boolean => {
    const user = accounts.getUser();
    const snapshot = readSnapshot();
    return (
      isSameSession() &&
      user?.id === identity.nuvikwork_uid &&
      (user.orgId ?? '') === identity.org_id &&
      readTrackingUserId() === user.id &&
      snapshot.identityScope === stamp.identityScope &&
      snapshot.identityEpoch === stamp.identityEpoch &&
      snapshot.snapshotRevision === stamp.snapshotRevision
    );
  };
  return isCurrent() ? isCurrent : undefined;
}
