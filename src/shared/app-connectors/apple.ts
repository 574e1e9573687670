export const appleConnectorIds = ['calendar', 'contacts', 'mail', 'notes', 'reminders'] as const;

export type AppleConnectorId = (typeof appleConnectorIds)[number];

export interface AppleConnectorFailure {
  message: string;
  /** macOS does not let this application control the other one. */
  isDenied: boolean;
}

export interface AppleConnectorState {
  id: AppleConnectorId;
  appName: string;
  /** The user's choice. */
  enabled: boolean;
  /** Whether agents can use it now. */
  registered: boolean;
  /** Why it could not be switched on last time. */
  failure?: AppleConnectorFailure;
}

export interface AppleConnectorsStatus {
  isMacOS: boolean;
  connectors: AppleConnectorState[];
}

/** Returns the name of the connector's record and of its entry in the client pool. */
export function getApplePoolName(id: AppleConnectorId): string {
  return `builtin_apple_${id}`;
}
