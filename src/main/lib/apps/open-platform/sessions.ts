import { randomBytes } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import {
  type ExchangedCredential,
  OAuthSessionExchangeClient,
} from '#main/auth/api/oauth-session-exchange.ts';
import { createApiConfigFor } from '#main/lib/config/product-api/api-config.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { Lease, type Term } from '#main/lib/system/lease.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import {
  AuthorizationDiagnosticError,
  localAuthorizationDiagnostic,
} from '#shared/rpc/authorization-diagnostic.ts';
import { captureHostIdentityLease, type HostIdentityLease } from '../identity/host-identity.ts';
import { OpenPlatformAuthorizationClient } from './authorization-client.ts';
import {
  type DeploymentSources,
  type OpenPlatformDeployment,
  resolveOpenPlatformDeployment,
} from './deployment.ts';
import { OpenPlatformHttpClient, OpenPlatformHttpError } from './http-client.ts';

type Accounts = Pick<
  AuthManager,
  | 'captureAuthOperationIdentity'
  | 'ensureFreshAccessToken'
  | 'ensureFreshAccessTokenInfo'
  | 'getAuthRuntimeContextSnapshot'
  | 'getAuthSessionGeneration'
  | 'getIdentityScopeStatus'
  | 'getIdentityVersion'
  | 'getOpenApiSessionContext'
  | 'getUser'
  | 'hasWebIdentitySession'
  | 'isBusinessCredentialBlocked'
  | 'onAuthContextChanged'
  | 'onLocalIdentityStatusChanged'
  | 'recoverAccessTokenFromUnauthorized'
>;

export interface OpenPlatformSessionDeps {
  readonly accounts: Accounts;
  readonly deployment: DeploymentSources;
  readonly onProfileChanged: (listener: () => void) => Dispose;
  readonly fetch: NetworkFetch;
}

interface OpenPlatformEnvironment {
  readonly authRealm: string;
  readonly accountId: string;
  readonly orgId: string | null;
  readonly teamId: string | null;
  readonly deployment: OpenPlatformDeployment;
  readonly webIdentity: boolean;
}

/** Names for whom, and at which deployment, an application may be launched. */
export type LaunchPrincipal = readonly (string | null)[];

/** The open platform as the signed-in account reaches it. */
export interface OpenPlatformSession {
  readonly origin: string;
  readonly launchPrincipal: LaunchPrincipal;
  /** Ends with any change of the identity, the account or the platform. */
  readonly lease: Lease;
  readonly http: OpenPlatformHttpClient;
  readonly client: OpenPlatformAuthorizationClient;
}

/** Identifies one period of being signed in. */
interface AuthenticationEpoch {
  readonly isCurrent: () => boolean;
  /** Never stored. */
  readonly key: Buffer;
}

/** Opens sessions with the open platform for the signed-in account. */
export class OpenPlatformSessions {
  readonly #deps: OpenPlatformSessionDeps;
  #current: { readonly root: string; readonly session: OpenPlatformSession } | undefined;
  #epoch: AuthenticationEpoch | undefined;

  constructor(deps: OpenPlatformSessionDeps) {
    this.#deps = deps;
  }

  captureOpenPlatformEnvironment(): OpenPlatformEnvironment | undefined {
    const { accounts, deployment: sources } = this.#deps;
    const context = accounts.getAuthRuntimeContextSnapshot();
    if (!context?.accountId || context.authRealm !== 'standard') return undefined;
    if (accounts.isBusinessCredentialBlocked()) return undefined;
    const deployment = resolveOpenPlatformDeployment(sources);
    if (!deployment) return undefined;
    const { authRealm, accountId, orgId, teamId } = context;
    const webIdentity = accounts.hasWebIdentitySession();
    return { authRealm, accountId, orgId, teamId, deployment, webIdentity };
  }

  #assertEnvironment(expected: OpenPlatformEnvironment): void {
    const current = this.captureOpenPlatformEnvironment();
    if (current && isDeepStrictEqual(identify(current), identify(expected))) return;
    throw new OpenPlatformHttpError('environment_unavailable');
  }

  /** Returns the account's token for the open platform. Without a web session, that is not the application's own. */
  async #readCredential(
    { webIdentity, deployment }: OpenPlatformEnvironment,
    lease: Lease,
  ): Promise<ExchangedCredential> {
    const { accounts, fetch } = this.#deps;
    const { signal } = lease;
    if (webIdentity) {
      const info = await lease.wait(accounts.ensureFreshAccessTokenInfo({ signal }));
      const { token, expireTimeMs: expiresAt = Number.NaN } = info ?? {};
      if (token && Number.isFinite(expiresAt) && expiresAt > Date.now()) {
        return { token, expiresAt };
      }
      throw new OpenPlatformHttpError('credential_unavailable');
    }
    const session = new NuvikWorkApiSession({
      config: createApiConfigFor(deployment.authOrigin),
      fetchImpl: fetch,
      resolveAuthManager: () => accounts,
    });
    const client = new OAuthSessionExchangeClient(session);
    return lease.wait(client.exchange({ signal, beforeSend: lease.assertCurrent }));
  }

  /** Returns the session of the signed-in account for the identity of the running operation. */
  open(): OpenPlatformSession {
    const identity = captureHostIdentityLease();
    const { root } = identity;
    if (this.#current?.root === root && this.#current.session.lease.isCurrent) {
      return this.#current.session;
    }
    const session = this.#start(identity);
    this.#current = { root, session };
    return session;
  }

  #start(identity: HostIdentityLease): OpenPlatformSession {
    const environment = this.captureOpenPlatformEnvironment();
    if (!environment) throw new OpenPlatformHttpError('environment_unavailable');
    const { authRealm, accountId, orgId, teamId, deployment } = environment;
    const { authOrigin, webOrigin: origin, config } = deployment;
    const lease = new Lease(identity, this.#termOf(environment, identity.signal));
    const credential = async (signal: AbortSignal): Promise<string> => {
      try {
        return (await this.#readCredential(environment, lease.with({ signal }))).token;
      } catch (error) {
        signal.throwIfAborted();
        lease.assertCurrent();
        throw new AuthorizationDiagnosticError(localAuthorizationDiagnostic(error, 'credential'));
      }
    };
    const http = new OpenPlatformHttpClient({ origin, lease, credential, fetch: this.#deps.fetch });
    return {
      origin,
      launchPrincipal: [authRealm, accountId, orgId, teamId, authOrigin, config.baseUrl, origin],
      lease,
      http,
      client: new OpenPlatformAuthorizationClient(http, () => this.currentEpoch()?.key),
    };
  }

  /** Ends with any change of the account or the platform. */
  #termOf(environment: OpenPlatformEnvironment, identity?: AbortSignal): Term {
    const { accounts, onProfileChanged } = this.#deps;
    const ending = new AbortController();
    const assertCurrent = (): void => this.#assertEnvironment(environment);
    const check = (): void => {
      try {
        assertCurrent();
      } catch (error) {
        stop();
        ending.abort(error);
      }
    };
    const stop = (): void => disposeAll(subscriptions.splice(0));
    identity?.addEventListener('abort', stop, { once: true });
    const subscriptions: Dispose[] = [
      accounts.onAuthContextChanged(check),
      onProfileChanged(check),
      accounts.onLocalIdentityStatusChanged(check),
    ];
    return { assertCurrent, signal: ending.signal };
  }

  /** Returns undefined while the account cannot be told apart from an earlier one. */
  currentEpoch(): AuthenticationEpoch | undefined {
    try {
      if (this.#epoch?.isCurrent()) return this.#epoch;
      const isCurrent = this.#captureEpochGuard();
      this.#epoch = isCurrent?.() ? { isCurrent, key: randomBytes(32) } : undefined;
      return this.#epoch;
    } catch {
      return undefined;
    }
  }

  #captureEpochGuard(): (() => boolean) | undefined {
    const { accounts } = this.#deps;
    const isSameOperation = accounts.captureAuthOperationIdentity();
    if (isSameOperation) return isSameOperation;
    if (accounts.getUser()) return undefined;
    const generation = accounts.getAuthSessionGeneration();
    const version = accounts.getIdentityVersion();
    return () =>
      !accounts.getUser() &&
      accounts.getAuthSessionGeneration() === generation &&
      accounts.getIdentityVersion() === version;
  }
}

/** The configuration holds functions, which differ each time that it is made. */
function identify({ deployment, ...account }: OpenPlatformEnvironment) {
  const { authOrigin, webOrigin, config } = deployment;
  return { ...account, authOrigin, webOrigin, baseUrl: config.baseUrl };
}
