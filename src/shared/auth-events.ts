import type { ForceLogoutNotice } from './account/force-logout.ts';

export const TRUSTED_DEVICE_STATUS_CHANGED_CHANNEL = 'auth:trusted-device-status-changed';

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
  'auth:force-logout': ForceLogoutNotice;
  /** A link asks the user to sign in. The sign-in page then fetches the request. */
  'auth:auto-login-requested': undefined;
  'auth:seat-status-changed': { timestamp: number };
  [TRUSTED_DEVICE_STATUS_CHANGED_CHANNEL]: { timestamp: number };
}

/** The members of `desktopApi` that subscribe to those channels. */
export const authWindowEventMembers = {
  onAuthContextChanged: 'auth:context-changed',
  onAuthExpired: 'auth:expired',
  onAuthLoginCompleted: 'auth:login-completed',
  onAuthForcedRefresh: 'auth:forced-refresh',
  onAutoLoginRequested: 'auth:auto-login-requested',
  onForceLogoutNotice: 'auth:force-logout',
  onSeatStatusChanged: 'auth:seat-status-changed',
  onTrustedDeviceStatusChanged: TRUSTED_DEVICE_STATUS_CHANGED_CHANNEL,
} as const satisfies Record<string, keyof AuthWindowEvents>;
