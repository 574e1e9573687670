import type { AuthGrant } from '#main/auth/credential/credential.ts';

/** Makes the grant the current sign-in. Throws if the attempt was cancelled or superseded. */
export type ApplyLogin = (grant: AuthGrant) => Promise<void>;

/** A sign-in that has been started. */
export interface LoginFlow {
  /** The page that the user has to visit. */
  authUrl: string;
  /** Waits for the user, then applies the tokens. Call it before opening the page. */
  complete(apply: ApplyLogin): Promise<void>;
  dispose(): void;
}
