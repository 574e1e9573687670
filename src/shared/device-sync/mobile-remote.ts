/** Why phones cannot reach this computer although the user has switched remote access on. */
export type MobileRemoteUnavailableReason =
  /** The deployment has no device gateway. */
  | 'unsupported'
  /** The service does not offer remote access to this account. */
  | 'not-offered'
  | 'start-failed'
  | 'starting';

export interface MobileRemoteStatus {
  /** The user's switch. */
  enabled: boolean;
  running: boolean;
  gatewayConnected: boolean;
  /** Whether an organisation or the administrator of this computer forbids remote access. */
  managedByPolicy: boolean;
  unavailableReason?: MobileRemoteUnavailableReason;
}
