import { useEffect, useState } from 'react';
import type { ProfileOverridePayload } from '#shared/profile/override-payload.ts';
import { getDesktopApi } from '../desktop/desktop-api.ts';
import { usePageSession } from '../identity/page-context.ts';

/**
 * Returns the account's profile override with its app mode, and renders again when either changes. Returns
 * undefined until the main process has answered.
 */
export function useProfileOverride(): ProfileOverridePayload | undefined {
  const session = usePageSession();
  const [payload, setPayload] = useState<ProfileOverridePayload>();
  useEffect(() => {
    // The reply to the first read may arrive after a newer event.
    const accept = (next: ProfileOverridePayload | undefined): void =>
      setPayload((held) => (revisionOf(next) >= revisionOf(held) ? next : held));
    void getDesktopApi().getProfileOverride?.().then(accept);
    return session.onDesktopEvent('onProfileOverrideUpdated', accept);
  }, [session]);
  return payload;
}

function revisionOf(payload: ProfileOverridePayload | undefined): number {
  return payload?.snapshot.snapshotRevision ?? -1;
}
