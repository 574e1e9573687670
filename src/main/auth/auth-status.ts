import { getLanguage } from '#main/lib/desktop/language.ts';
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

/** What the account menu and the profile page show besides the name. Each field is absent until it is known. */
interface AccountProfile {
  email?: string;
  avatarUrl?: string;
  sorvelAccountUid?: string;
  orgId?: string | null;
  teamId?: string | null;
  tier?: string;
  planName?: string;
  /** Only present for a personal subscription. */
  subscriptionState?: 'active' | 'expired';
  isPersonalVersion?: boolean;
  isPremiumEdition?: boolean;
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

  getCachedProfile(planNameLanguage: string = getLanguage()): AccountProfile {
    const manager = getAuthManagerV2();
    const { email, avatarUrl, sorvelAccountUid, orgId, teamId } = manager.getUser() ?? {};
    const { tier, names, isPersonalVersion, isSubscription } = manager.getUserPlan() ?? {};
    const isPremiumEdition = manager.getCommittedAuthContextSnapshot()?.isPremiumEdition;
    const planName = names?.[planNameLanguage] ?? names?.en;
    const state = manager.hasActivePersonalSubscription() ? 'active' : 'expired';
    const subscriptionState = isPersonalVersion && isSubscription ? state : undefined;
    const plan: AccountProfile = {
      tier,
      planName,
      subscriptionState,
      isPersonalVersion,
      isPremiumEdition,
    };
    return { email, avatarUrl, sorvelAccountUid, orgId, teamId, ...plan };
  },
};
