/** How the user's sign-in with an earlier account ended, whose work they want to bring into the current one. */
export type OldAccountAuthResult =
  | {
      success: true;
      info: {
        userId: string;
        username: string;
        email: string;
        tier: string;
        planTierName: string;
        subscriptionExpiresAt: string | null;
      };
    }
  | { success: false; error: string };

export const OLD_ACCOUNT_AUTH_CHANNEL = 'migration:old-account-auth-completed';

export interface OldAccountEvents {
  [OLD_ACCOUNT_AUTH_CHANNEL]: OldAccountAuthResult & { timestamp: number };
}

/**
 * "offered" if other accounts have tasks on this computer, "waiting" while the sign-in page is open, and otherwise
 * "hidden".
 */
export type OldAccountOffer = 'hidden' | 'offered' | 'waiting';

/** The id of the signed-in earlier account among the sources of an import. */
export const OLD_ACCOUNT_SOURCE = 'old-account';
