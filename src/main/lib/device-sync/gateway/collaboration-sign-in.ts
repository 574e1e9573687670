import type { TokenSource } from '#main/auth/api/api-session.ts';
import { longestTimerMs } from '#shared/async/deadline.ts';
import type { GatewayDiscovery } from '#shared/profile/deployments.ts';
import type { GatewayConnection } from './gateway-connection.ts';
import type { GatewayScope } from './gateway-scope.ts';

const collaborationGeneration = -2;

/** The sign-in of the collaboration, for which the connection can be reserved. */
export interface CollaborationSession {
  token: string;
  /** In milliseconds since the epoch. */
  expiresAt: number;
  connection: Omit<GatewayConnection, 'discovery'> & {
    discovery: Omit<GatewayDiscovery, 'keyId'> & { keyId?: number };
  };
}

/** The sign-in that takes the place of the account while the connection is reserved for the collaboration. */
export class CollaborationSignIn {
  readonly #read: () => CollaborationSession | undefined;
  readonly #onExpired: () => void;
  #isReading = false;
  #expiry: { timer: NodeJS.Timeout; at: number } | undefined;

  constructor(read: () => CollaborationSession | undefined, onExpired: () => void) {
    this.#read = read;
    this.#onExpired = onExpired;
  }

  readonly tokens: TokenSource = {
    ensureFreshAccessToken: async () => this.readSession()?.token ?? null,
    recoverAccessTokenFromUnauthorized: async () => null,
  };

  /** Returns a copy of the session, or undefined if it cannot be used. */
  readSession(): CollaborationSession | undefined {
    // The reader may ask for the connection itself.
    if (this.#isReading) return undefined;
    this.#isReading = true;
    try {
      const session = this.#read();
      const isUsable =
        session?.token && Number.isFinite(session.expiresAt) && session.expiresAt > Date.now();
      return isUsable ? structuredClone(session) : undefined;
    } catch {
      return undefined;
    } finally {
      this.#isReading = false;
    }
  }

  /** Returns whom the connection is for, or null while the session cannot be used. */
  readScope(): GatewayScope | null {
    const { connection } = this.readSession() ?? {};
    if (!connection?.userId || !connection.discovery) return null;
    const { userId, appKey, role, discovery } = connection;
    const { url, publicKeyB64, keyId = 1 } = discovery;
    const orgId = connection.orgId || null;
    return {
      sessionGeneration: collaborationGeneration,
      identityVersion: 0,
      userId,
      orgId,
      connectionIdentity: JSON.stringify([userId, orgId, appKey, role, url, publicKeyB64, keyId]),
    };
  }

  /** Reports when the session that is now in use expires. */
  awaitExpiry(): void {
    const at = this.readSession()?.expiresAt;
    if (!at || this.#expiry?.at === at) return;
    this.clearExpiry();
    const delayMs = Math.min(Math.max(at - Date.now(), 1), longestTimerMs);
    const timer = setTimeout(() => {
      this.#expiry = undefined;
      this.#onExpired();
    }, delayMs);
    this.#expiry = { timer: timer.unref(), at };
  }

  clearExpiry(): void {
    clearTimeout(this.#expiry?.timer);
    this.#expiry = undefined;
  }
}
