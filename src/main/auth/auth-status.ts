import type { AppEdition } from '#shared/profile/app-edition.ts';
import { getAuthManagerV2 } from './accounts.ts';

export interface AuthStatus {
  authState: 'logged_in' | 'logged_out';
  /** False after the session has expired, although the user is still known. */
  loggedIn: boolean;
  userId: string | undefined;
  username: string | undefined;
  isBiz: boolean;
  orgId: string | null;
  orgName: string | null | undefined;
  teamId: string | null;
  /** Undefined until the identity is calibrated. */
  edition: AppEdition | undefined;
}

/** Reports who is signed in, without a network request. */
export const authStatusService = {
  getCachedStatus(): AuthStatus {
    const manager = getAuthManagerV2();
    const user = manager.getUser();
    const loggedIn = manager.isAuthenticated();
    return {
      authState: loggedIn ? 'logged_in' : 'logged_out',
      loggedIn,
      userId: user?.id,
      username: user?.name,
      isBiz: user?.isBiz ?? false,
      orgId: user?.orgId ?? null,
      orgName: user?.orgName,
      teamId: user?.teamId ?? null,
      edition: manager.getCommittedAuthContextSnapshot()?.edition,
    };
  },
};
