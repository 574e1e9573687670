import { randomBytes } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import {
  type ExchangedCredential,
  OAuthSessionExchangeClient,
} from '#main/auth/api/oauth-session-exchange.ts';
import { createApiConfigFor } from '#main/lib/config/product-api/api-config.ts';
import type { ApiResponse } from '#main/lib/config/product-api/send-request.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import {
  AuthorizationDiagnosticError,
  localAuthorizationDiagnostic,
} from '#shared/rpc/authorization-diagnostic.ts';
import { captureHostIdentityLease } from '../identity/host-identity.ts';
import { OpenPlatformAuthorizationClient } from './authorization-client.ts';
import {
  type DeploymentSources,
  type OpenPlatformDeployment,
  resolveOpenPlatformDeployment,
} from './deployment.ts';
import {
  OpenPlatformHttpClient,
  OpenPlatformHttpError,
  type OpenPlatformRequestContext,
} from './http-client.ts';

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

interface CredentialOptions {
  readonly signal?: AbortSignal;
  readonly beforeSend?: () => void;
  readonly onResponseFailure?: (response: ApiResponse) => void;
}

/** Names for whom, and at which deployment, an application may be launched. */
export type LaunchPrincipal = readonly (string | null)[];

/** The open platform as the signed-in account reaches it. It ends with any change of either. */
export interface OpenPlatformSession {
  readonly origin: string;
  readonly launchPrincipal: LaunchPrincipal;
  readonly assertCurrent: () => void;
  /** Calls back once, as soon as the session has ended or the additional check fails. */
  readonly subscribeInvalidation: (onInvalid: () => void, extraCheck?: () => void) => Dispose;
}

export interface OpenPlatformClientSession extends OpenPlatformSession {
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
  async readOpenPlatformCredential(
    environment: OpenPlatformEnvironment,
    { signal, beforeSend, onResponseFailure }: CredentialOptions = {},
  ): Promise<ExchangedCredential> {
    const { accounts, fetch } = this.#deps;
    const check = (): void => {
      signal?.throwIfAborted();
      beforeSend?.();
      this.#assertEnvironment(environment);
    };
    check();
    if (environment.webIdentity) {
      const info = await accounts.ensureFreshAccessTokenInfo({ ...(signal && { signal }) });
      check();
      const { token, expireTimeMs: expiresAt = Number.NaN } = info ?? {};
      if (token && Number.isFinite(expiresAt) && expiresAt > Date.now()) {
        return { token, expiresAt };
      }
      throw new OpenPlatformHttpError('credential_unavailable');
    }
    const session = new NuvikWorkApiSession({
      config: createApiConfigFor(environment.deployment.authOrigin),
      fetchImpl: fetch,
      resolveAuthManager: () => accounts,
    });
    try {
      const credential = await new OAuthSessionExchangeClient(session).exchange({
        ...(signal && { signal }),
        ...(onResponseFailure && { onResponseFailure }),
        beforeSend: check,
      });
      check();
      return credential;
    } catch (error) {
      // That the account has changed explains the failure better than what the server says.
      check();
      throw error;
    }
  }

  captureOpenPlatformSession(): OpenPlatformSession & {
    readonly credential: (signal?: AbortSignal) => Promise<string>;
  } {
    const environment = this.captureOpenPlatformEnvironment();
    if (!environment) throw new OpenPlatformHttpError('environment_unavailable');
    const { authRealm, accountId, orgId, teamId, deployment } = environment;
    const { authOrigin, webOrigin, config } = deployment;
    const assertCurrent = (): void => this.#assertEnvironment(environment);
    return {
      origin: webOrigin,
      launchPrincipal: [authRealm, accountId, orgId, teamId, authOrigin, config.baseUrl, webOrigin],
      assertCurrent,
      subscribeInvalidation: (onInvalid, extraCheck) =>
        this.#subscribeInvalidation(() => {
          assertCurrent();
          extraCheck?.();
        }, onInvalid),
      credential: async (signal) => {
        const options = signal && { signal };
        return (await this.readOpenPlatformCredential(environment, options)).token;
      },
    };
  }

  #subscribeInvalidation(assertCurrent: () => void, onInvalid: () => void): Dispose {
    const { accounts, onProfileChanged } = this.#deps;
    let isOver = false;
    const check = (): void => {
      if (isOver) return;
      try {
        assertCurrent();
      } catch {
        isOver = true;
        onInvalid();
      }
    };
    const subscriptions = [
      accounts.onAuthContextChanged(check),
      onProfileChanged(check),
      accounts.onLocalIdentityStatusChanged(check),
    ];
    check();
    return () => {
      isOver = true;
      disposeAll(subscriptions);
    };
  }

  /** Opens a session for the identity of the running operation. */
  createOpenPlatformClientSession(): OpenPlatformClientSession {
    const lease = captureHostIdentityLease();
    const session = this.captureOpenPlatformSession();
    const assertCurrent = (): void => {
      lease.assertCurrent();
      session.assertCurrent();
    };
    const context = async (signal?: AbortSignal): Promise<OpenPlatformRequestContext> => {
      assertCurrent();
      const accessToken = await session.credential(signal).catch((error: unknown) => {
        signal?.throwIfAborted();
        assertCurrent();
        throw new AuthorizationDiagnosticError(localAuthorizationDiagnostic(error, 'credential'));
      });
      assertCurrent();
      return { accessToken, assertCurrent, refresh: context };
    };
    const { origin, launchPrincipal } = session;
    const http = new OpenPlatformHttpClient({ origin, context, fetch: this.#deps.fetch });
    return {
      origin,
      launchPrincipal,
      http,
      client: new OpenPlatformAuthorizationClient(http, () => this.currentEpoch()?.key),
      assertCurrent,
      subscribeInvalidation: (onInvalid, extraCheck) =>
        session.subscribeInvalidation(onInvalid, () => {
          lease.assertCurrent();
          extraCheck?.();
        }),
    };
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
