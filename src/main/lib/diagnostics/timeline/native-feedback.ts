import { captureSharedChatIdentityOwner, getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { type AuthTokenService, getAuthTokenService } from '#main/auth/auth-token-service.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { captureDataOwner } from '#main/auth/identity/scope.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getTovuApiBaseUrl } from '#main/lib/config/endpoints/service-urls.ts';
import { getNuvikWorkClientHeaders } from '#main/lib/config/product-api/api-config.ts';
import { getPersistedGatewayDeviceId } from '#main/lib/device-sync/gateway/device-name.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { AppProfile, type AppProfileFacade } from '#shared/profile/app-profile.ts';
import { parseUrl } from '#shared/profile/urls.ts';
import { FeedbackAuthNotReadyError, FeedbackScopeChangedError } from './types.ts';

const calibrationTimeoutMs = 5000;

type Accounts = Pick<
  AuthManager,
  | 'calibrateIdentity'
  | 'getAuthSessionGeneration'
  | 'getIdentityVersion'
  | 'getLocalIdentityStatus'
  | 'getOpenApiSessionContext'
  | 'isIdentityCalibrated'
  | 'onLocalIdentityStatusChanged'
>;

interface Deps {
  accounts: Accounts;
  tokens: Pick<AuthTokenService, 'getToken' | 'update'>;
  profile: AppProfileFacade;
  /** Returns the digest of the signed-in account. */
  getOwner: () => string;
  getSessionApiBaseUrl: () => string;
  getDeploymentEnvironment: () => string;
  getDeviceId: () => string | null;
  getClientHeaders: (appModeId: string) => Record<string, string>;
}

interface ReadOwner {
  scope: LocalIdentityScope | undefined;
  owner: string;
  appModeId: string;
}

interface FeedbackReadOwner extends ReadOwner {
  assertOwner: () => void;
  assertCurrent: () => void;
}

interface NativeIdentity extends ReadOwner {
  apiBaseUrl: string;
  assertIdentity: () => void;
}

/** What a request to the service that takes feedback on answers needs. */
export interface AuthorizedFeedbackContext {
  apiBaseUrl: string;
  /** Equal for the same identity. */
  cacheIdentity: string;
  /** Aborts when another identity signs in. */
  signal: AbortSignal;
  /** Ends the watch for that. */
  release: Dispose;
  headers: Record<string, string>;
  assertCurrent: () => void;
}

/** Ties feedback on answers to the identity, the app mode and the service for which it was begun. */
export class NativeFeedback {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  captureFeedbackReadOwner(isSourceCurrent: () => boolean): FeedbackReadOwner {
    const captured = this.#captureOwner();
    const assertOwner = (): void => {
      if (!this.#isCurrent(captured)) {
        throw new FeedbackScopeChangedError('Feedback identity changed');
      }
    };
    return {
      ...captured,
      assertOwner,
      assertCurrent() {
        assertOwner();
        if (!isSourceCurrent()) {
          throw new FeedbackScopeChangedError('Feedback source document changed');
        }
      },
    };
  }

  /** Returns the API that takes feedback: where the business API has no part in it, that of the sign-in. */
  getNativeFeedbackBaseUrl(): string {
    const { accounts, profile, getSessionApiBaseUrl, getDeploymentEnvironment } = this.#deps;
    const baseUrl = getSessionApiBaseUrl();
    const { authRealm, apiOrigin } = accounts.getOpenApiSessionContext();
    const isProduction = profile.isReady && getDeploymentEnvironment() === 'production';
    if (!isProduction || authRealm !== 'standard') return baseUrl;
    const login = profile.auth.browserLoginDeployments().production;
    const usesSignInOrigin =
      login?.strategy === 'native-oauth-iam-business' &&
      sameBaseUrl(baseUrl, login.businessApiOrigin) &&
      sameBaseUrl(login.origin, profile.endpoints.nuvikwork?.baseUrl) &&
      (!apiOrigin || sameBaseUrl(apiOrigin, baseUrl) || sameBaseUrl(apiOrigin, login.origin));
    return usesSignInOrigin ? login.origin : baseUrl;
  }

  captureNativeIdentity(): NativeIdentity {
    const captured = this.#captureOwner();
    const apiBaseUrl = this.getNativeFeedbackBaseUrl();
    const assertIdentity = (): void => {
      if (!this.#isCurrent(captured) || this.getNativeFeedbackBaseUrl() !== apiBaseUrl) {
        throw new FeedbackScopeChangedError('Feedback context changed');
      }
      if (!this.#deps.profile.feedback.isOffered()) {
        throw new FeedbackScopeChangedError('Feedback is disabled');
      }
    };
    assertIdentity();
    return { ...captured, apiBaseUrl, assertIdentity };
  }

  /** Returns the context for feedback on an answer from an earlier run, with a fresh token. */
  async captureNativeHistoricalFeedbackContext(
    assertSource: () => void,
  ): Promise<AuthorizedFeedbackContext> {
    assertSource();
    const identity = this.captureNativeIdentity();
    const { tokens } = this.#deps;
    const known = tokens.getToken();
    const isUsable = known !== null && known.expireTime > Date.now();
    const token = isUsable ? known : await this.#refreshToken();
    const check = (): void => {
      assertSource();
      identity.assertIdentity();
    };
    return this.createAuthorizedContext(identity, check, token?.accessToken);
  }

  createAuthorizedContext(
    { scope, owner, appModeId, apiBaseUrl }: NativeIdentity,
    check: () => void,
    token: string | undefined,
  ): AuthorizedFeedbackContext {
    const { accounts, getDeviceId, getClientHeaders } = this.#deps;
    check();
    if (!token) throw new FeedbackAuthNotReadyError('Feedback authentication is unavailable');
    const deviceId = getDeviceId();
    const changed = new AbortController();
    const release = onIdentityChanged(accounts, () => {
      changed.abort(new FeedbackScopeChangedError('Feedback identity changed'));
    });
    return {
      apiBaseUrl,
      cacheIdentity: JSON.stringify([owner, scope ?? null]),
      signal: changed.signal,
      release,
      headers: {
        ...getClientHeaders(appModeId),
        Authorization: `Bearer ${token}`,
        ...(deviceId && { 'X-Nuvikwork-Controller-Device-Id': deviceId }),
        'X-Client-Source': 'desktop',
      },
      assertCurrent: check,
    };
  }

  async #refreshToken() {
    const { accounts, tokens } = this.#deps;
    const session = (): string =>
      JSON.stringify([accounts.getAuthSessionGeneration(), accounts.getIdentityVersion()]);
    const before = session();
    const token = await tokens.update();
    if (session() !== before) throw new FeedbackScopeChangedError('Feedback login changed');
    if (token && !accounts.isIdentityCalibrated()) {
      const signal = AbortSignal.timeout(calibrationTimeoutMs);
      await accounts.calibrateIdentity({ reason: 'historical_feedback', signal });
    }
    return token;
  }

  #captureOwner(): ReadOwner {
    const { getOwner, profile } = this.#deps;
    return { scope: captureDataOwner(), owner: getOwner(), appModeId: profile.appModeId };
  }

  #isCurrent({ scope, owner, appModeId }: ReadOwner): boolean {
    const { getOwner, profile } = this.#deps;
    const isActive = !scope || isIdentityHostScopeCurrent(scope);
    return isActive && getOwner() === owner && profile.appModeId === appModeId;
  }
}

/** Compares two base URLs, whatever the spelling of their host and whether they end in a slash. */
function sameBaseUrl(one: string | undefined, other: string | undefined): boolean {
  const [first, second] = [one, other].map((address) => {
    const url = parseUrl(address ?? '');
    return url && url.origin + url.pathname.replace(/(?<!\/)\/+$/, '');
  });
  return first !== undefined && first === second;
}

const nativeFeedback = new LazyService(
  () =>
    new NativeFeedback({
      accounts: getAuthManagerV2(),
      tokens: getAuthTokenService(),
      profile: AppProfile,
      getOwner: captureSharedChatIdentityOwner,
      getSessionApiBaseUrl: getTovuApiBaseUrl,
      getDeploymentEnvironment: () => getServiceEndpoints().getDeploymentEnvironment(),
      getDeviceId: getPersistedGatewayDeviceId,
      getClientHeaders: (appModeId) => getNuvikWorkClientHeaders({ appModeId }),
    }),
);

export const getNativeFeedback = nativeFeedback.get;
