/** What is known of a connector that works with the user's account at a service. */
export interface AccountConnectorStatus {
  enabled: boolean;
  authState: 'connected' | 'disconnected';
  /** Whether a sign-in page is open in the browser. */
  isSigningIn: boolean;
  account?: string;
  /** Whether the user has entered the OAuth client that signing in needs. */
  hasClient: boolean;
  serverState: 'idle' | 'initializing' | 'ready' | 'error';
  lastError?: string;
  orgMode: boolean;
  subConnectors: { id: string; enabled: boolean }[];
}
