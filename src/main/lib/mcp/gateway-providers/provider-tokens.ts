import { isDeepStrictEqual } from 'node:util';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isDueForRefresh, type McpOAuthToken } from '../oauth/oauth-token.ts';
import { classifyRefreshFailure } from '../oauth/token-errors.ts';
import { isTokenBoundToGatewayEnvironment } from './definitions/environment-binding.ts';
import type { GatewayConfig } from './definitions/gateway-config.ts';

/** Identifies the authorisation that a request was sent with. */
export interface AuthorizationSnapshot {
  readonly serverName: string;
  readonly userId: string | undefined;
  readonly generation: number;
  /** Null if there was no access token. */
  readonly tokenFingerprint: string | null;
}

export interface AccessTokenResult {
  accessToken?: string;
  /** True if the token could not be renewed for a reason that will pass. */
  transientRefreshFailure?: boolean;
}

interface Deps {
  /** Identifies the signed-in user, whose tokens `store` holds. */
  getUserId: () => string | undefined;
  store: {
    get: (serverName: string) => McpOAuthToken | undefined;
    set: (serverName: string, token: McpOAuthToken) => void;
    remove: (serverName: string) => void | Promise<void>;
    /**
     * Returns a function that replaces `token` for the current user, also if that user has left meanwhile: the
     * provider has already invalidated the old refresh token, so the new one must not be lost.
     */
    prepareRenewal: (serverName: string, token: McpOAuthToken) => (renewed: McpOAuthToken) => void;
  };
  refresh: (token: McpOAuthToken, serverName: string) => Promise<McpOAuthToken>;
  log: CategoryLogger;
}

const missingToken: AccessTokenResult = Object.freeze({});
const defaultGeneration = 0;

/** Hands out the tokens with which the user has authorised the providers behind a connector gateway. */
export class GatewayProviderTokens {
  readonly #deps: Deps;
  readonly #cache = new Map<string, { userId: string; token: McpOAuthToken }>();
  readonly #generations = new Map<string, number>();
  /** The tokens that are being deleted. They must not be handed out meanwhile. */
  readonly #discarded = new Map<string, { snapshot: AuthorizationSnapshot; generation: number }>();
  readonly #refreshes = new SingleFlight<string, AccessTokenResult>();
  #lastGeneration = defaultGeneration;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  authorizationSnapshot(
    serverName: string,
    userId: string | undefined,
    token?: McpOAuthToken,
  ): AuthorizationSnapshot {
    const generation = this.#generations.get(serverName) ?? defaultGeneration;
    const tokenFingerprint = fingerprintOf(token);
    return Object.freeze({ serverName, userId, generation, tokenFingerprint });
  }

  /** Returns the snapshot of the connector's stored authorisation. */
  captureAuthorization(serverName: string): AuthorizationSnapshot {
    const userId = this.#deps.getUserId();
    return this.authorizationSnapshot(serverName, userId, this.#read(serverName, userId));
  }

  /** Returns whether the authorisation was neither discarded nor replaced since the snapshot. */
  isAuthorizationCurrent(snapshot: AuthorizationSnapshot): boolean {
    return isDeepStrictEqual(snapshot, this.captureAuthorization(snapshot.serverName));
  }

  /** Returns the token for a request, renewed if it is about to expire. Without one, the user has to sign in. */
  async getGatewayAccessTokenResult(
    serverName: string,
    config: GatewayConfig,
    lease?: AbortSignal,
  ): Promise<AccessTokenResult> {
    const userId = this.#deps.getUserId();
    if (lease?.aborted || userId === undefined) return missingToken;
    const token = this.#read(serverName, userId);
    if (!token?.accessToken) return missingToken;
    const discard = async (reason: string): Promise<AccessTokenResult> => {
      const snapshot = this.authorizationSnapshot(serverName, userId, token);
      await this.discardUnusableToken(serverName, reason, snapshot);
      return missingToken;
    };
    if (!isBound(token, config)) {
      return discard('provider authorization does not match gateway environment');
    }
    const { accessToken, refreshToken } = token;
    const canRefresh = config.tokenRefreshMode !== 'reauthorize' && refreshToken !== undefined;
    if (!canRefresh) {
      return isExpired(token) ? discard('provider authorization expired') : { accessToken };
    }
    if (!isDueForRefresh(token)) return { accessToken };
    this.#deps.log.info('Gateway token expiring soon, refreshing', { serverName });
    const key = JSON.stringify([userId, serverName]);
    return untilAborted(
      this.#refreshes.run(key, () => this.#refresh(serverName, userId, token)),
      lease,
    );
  }

  /** Returns a token that was read before and can be used as it is. */
  peekGatewayAccessToken(serverName: string, config: GatewayConfig): string | null {
    const cached = this.#cache.get(serverName);
    if (!cached || cached.userId !== this.#deps.getUserId()) return null;
    const { token } = cached;
    if (!token.accessToken || !isBound(token, config)) return null;
    const isStale = config.tokenRefreshMode === 'reauthorize' ? isExpired : isDueForRefresh;
    return isStale(token) ? null : token.accessToken;
  }

  /** Stores the result of a sign-in. */
  store(serverName: string, token: McpOAuthToken): void {
    this.#discarded.delete(serverName);
    this.#deps.store.set(serverName, token);
    this.#remember(serverName, this.#deps.getUserId(), token);
  }

  /** Forgets the cached token. The stored one stays. */
  forget(serverName: string): void {
    this.#cache.delete(serverName);
  }

  /**
   * Deletes a token that the provider no longer accepts. With a snapshot it does so only if that authorisation is
   * still the current one, so that a late failure cannot remove a newer token.
   */
  async discardUnusableToken(
    serverName: string,
    reason: string,
    snapshot?: AuthorizationSnapshot,
  ): Promise<void> {
    const { store, log } = this.#deps;
    if (snapshot) {
      const isComplete = snapshot.userId !== undefined && snapshot.tokenFingerprint !== null;
      if (!isComplete || !this.isAuthorizationCurrent(snapshot)) {
        log.debug('Ignoring stale gateway provider authorization failure', { serverName });
        return;
      }
    }
    this.#cache.delete(serverName);
    if (snapshot) {
      const generation = ++this.#lastGeneration;
      this.#generations.set(serverName, generation);
      this.#discarded.set(serverName, { snapshot, generation });
    }
    try {
      await store.remove(serverName);
      const message = 'Gateway provider token discarded, re-authorization required';
      log.warn(message, { serverName, reason });
    } catch (error) {
      if (this.#discarded.get(serverName)?.snapshot === snapshot) {
        this.#discarded.delete(serverName);
      }
      const fields = { serverName, reason, error: errorMessage(error) };
      log.error('Failed to discard unusable gateway provider token', fields);
    }
  }

  whenRenewed(): Promise<void> {
    return this.#refreshes.whenIdle();
  }

  async #refresh(
    serverName: string,
    userId: string,
    token: McpOAuthToken,
  ): Promise<AccessTokenResult> {
    const { refresh, getUserId, store, log } = this.#deps;
    const snapshot = this.authorizationSnapshot(serverName, userId, token);
    const renew = store.prepareRenewal(serverName, token);
    try {
      const renewed = await refresh(token, serverName);
      // The user may have signed out, or signed in again, while the request was under way.
      if (getUserId() !== userId) {
        renew(renewed);
        return missingToken;
      }
      if (!this.isAuthorizationCurrent(snapshot)) {
        const { accessToken } = this.#read(serverName, userId) ?? {};
        return accessToken ? { accessToken } : missingToken;
      }
      this.store(serverName, renewed);
      return { accessToken: renewed.accessToken };
    } catch (error) {
      const { kind, reason } = classifyRefreshFailure(error);
      log.warn('Failed to refresh a gateway provider token', { serverName, kind, reason });
      if (kind === 'permanent') {
        await this.discardUnusableToken(serverName, reason, snapshot);
        return missingToken;
      }
      const usable = isExpired(token) ? {} : { accessToken: token.accessToken };
      return { ...usable, transientRefreshFailure: true };
    }
  }

  #read(serverName: string, userId: string | undefined): McpOAuthToken | undefined {
    if (userId === undefined) return undefined;
    const stored = this.#deps.store.get(serverName);
    const discarded = this.#discarded.get(serverName)?.snapshot;
    const isDiscarded =
      discarded?.userId === userId && discarded.tokenFingerprint === fingerprintOf(stored);
    const token = isDiscarded ? undefined : stored;
    this.#remember(serverName, userId, token);
    return token;
  }

  #remember(
    serverName: string,
    userId: string | undefined,
    token: McpOAuthToken | undefined,
  ): void {
    if (userId !== undefined && token) this.#cache.set(serverName, { userId, token });
    else this.#cache.delete(serverName);
  }
}

/** A connector without endpoints got them by discovery, so its token is judged by the environment's rules alone. */
function isBound(token: McpOAuthToken, config: GatewayConfig): boolean {
  const { authorizationEndpoint, tokenEndpoint } = config;
  return isTokenBoundToGatewayEnvironment(token, {
    ...config,
    authorizationEndpoint: authorizationEndpoint || (token.authorizationEndpoint ?? ''),
    tokenEndpoint: tokenEndpoint || (token.tokenEndpoint ?? ''),
  });
}

function isExpired({ expiresAt }: McpOAuthToken): boolean {
  return expiresAt !== undefined && Date.now() >= expiresAt;
}

function fingerprintOf(token: McpOAuthToken | undefined): string | null {
  if (!token?.accessToken) return null;
  const { accessToken, refreshToken, expiresAt, clientId } = token;
  const { tokenEndpoint, authorizationEndpoint, registrationEndpoint } = token;
  const endpoints = [tokenEndpoint, authorizationEndpoint, registrationEndpoint];
  const fields = [accessToken, refreshToken, expiresAt, clientId, ...endpoints];
  return sha256Hex(JSON.stringify(fields.map((field) => field ?? null)));
}
