export interface AuthContextChange {
  /**
   * `expired` means that the server ended the session and the user has to sign in again. `profile-update`
   * means that only a display name changed.
   */
  reason:
    | 'restored'
    | 'login'
    | 'logout'
    | 'expired'
    | 'identity-switch'
    | 'credential-refresh'
    | 'profile-update';
  sessionGeneration: number;
  identityVersion: number | null;
}

/** The account events that pages receive, by channel. */
export interface AuthWindowEvents {
  'auth:context-changed': AuthContextChange;
  'auth:expired': AuthContextChange;
  'auth:login-completed': AuthContextChange;
  'auth:forced-refresh': { ok: boolean };
}

/** The members of `desktopApi` that subscribe to those channels. */
export const authWindowEventMembers = {
  onAuthContextChanged: 'auth:context-changed',
  onAuthExpired: 'auth:expired',
  onAuthLoginCompleted: 'auth:login-completed',
  onAuthForcedRefresh: 'auth:forced-refresh',
} as const satisfies Record<string, keyof AuthWindowEvents>;
