/** The prompts that pages show in the user's language. Any other prompt is shown as it is. */
export const FORCE_LOGOUT_PROMPTS = {
  trustedDeviceDenied: 'auth.forceLogout.trustedDeviceDenied',
  accountDisabled: 'auth.forceLogout.accountDisabled',
  connectionMissing: 'auth.forceLogout.connectionMissing',
  accountDeleted: 'auth.forceLogout.accountDeleted',
} as const;

export interface ForceLogoutNotice {
  prompt: string;
  /** When the notice was sent, in milliseconds since the epoch. */
  timestamp: number;
}
