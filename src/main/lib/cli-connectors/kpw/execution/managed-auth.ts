import { type KpwSite, kpwSiteStrategy } from '../site/kpw-site.ts';
import type {
  KpwAccessTokenLease,
  KpwAccessTokenService,
  KpwManagedIdentity,
} from './access-token-service.ts';
import { KpwManagedAuthError, type KpwManagedAuthErrorCode } from './managed-auth-error.ts';
import { KpwProfileIdentityCache } from './profile-identity-cache.ts';
import { isKpwSilentAccessEnabled } from './silent-access.ts';

type TokenService = Pick<
  KpwAccessTokenService,
  | 'ensureToken'
  | 'getSnapshot'
  | 'invalidate'
  | 'completeIdentityTransition'
  | 'markAccessTokenRejected'
>;

interface ManagedAuth {
  identity: KpwManagedIdentity;
  tokenService: TokenService;
}

/** "own-account-selected" means that the user prefers their own account to that of the organisation. */
export type ManualAuthReason = 'own-account-selected' | 'identity-activated';

/** Says whose account the tool uses now: the organisation's credential, or the user's own sign-in. */
type RuntimeState = { controller: AbortController } & (
  | { authMode: 'unavailable' }
  | { authMode: 'manual'; identityKey: string; reason: ManualAuthReason }
  | ({ authMode: 'managed'; profileIdentityCache: KpwProfileIdentityCache } & ManagedAuth)
);

export type KpwAuthIdentityScope =
  | { authMode: 'unavailable' }
  | { authMode: 'manual'; identityKey: string; reason: ManualAuthReason }
  | { authMode: 'managed'; identityKey: string; identityEpoch: KpwManagedIdentity['epoch'] };

/** What one run of the tool may use. */
export type KpwExecutionAuth =
  | { mode: 'manual'; signal?: AbortSignal }
  | {
      mode: 'managed';
      /** Aborts when the account changes. */
      signal: AbortSignal;
      /** Throws once the credential is not the current identity's any more. */
      assertCurrent: () => void;
      resolveAccessTokenLease: (options: {
        forceRefresh: boolean;
        signal?: AbortSignal;
      }) => Promise<KpwAccessTokenLease>;
      markAccessTokenRejected: (accessToken: string, code: KpwManagedAuthErrorCode) => void;
      profileIdentityCache: KpwProfileIdentityCache;
    };

let state: RuntimeState = { authMode: 'unavailable', controller: new AbortController() };
let runtimeSite: KpwSite | undefined;
let identityVersion = 0;

/** Lets the tool use the organisation's credential. Throws `KPW_MANAGED_PATH_UNAVAILABLE` unless that is allowed. */
export function activateKpwManagedAuth({ identity, tokenService }: ManagedAuth): void {
  if (!isKpwSilentAccessEnabled()) throw new KpwManagedAuthError('KPW_MANAGED_PATH_UNAVAILABLE');
  const { site } = kpwSiteStrategy.resolve();
  if (runtimeSite !== undefined && runtimeSite !== site) tokenService.invalidate();
  tokenService.completeIdentityTransition(identity);
  const controller = new AbortController();
  replaceState(
    {
      authMode: 'managed',
      identity: { ...identity },
      tokenService,
      controller,
      profileIdentityCache: new KpwProfileIdentityCache(controller.signal),
    },
    'managed-mode-activated',
  );
}

/** Lets the tool use the user's own sign-in. */
export function activateKpwManualAuth(identityKey: string, reason: ManualAuthReason): void {
  const controller = new AbortController();
  replaceState({ authMode: 'manual', identityKey, reason, controller }, reason);
}

/** Ends all runs, and admits none until an identity is activated. */
export function clearKpwAuth(reason: string): void {
  replaceState({ authMode: 'unavailable', controller: new AbortController() }, reason);
}

export function getKpwManagedAuthRuntimeSnapshot() {
  const credential = state.authMode === 'managed' ? state.tokenService.getSnapshot() : undefined;
  return {
    authMode: state.authMode === 'managed' ? ('managed' as const) : ('manual' as const),
    identityVersion,
    credentialStatus: credential?.status ?? 'idle',
    /** True until an identity is trusted on the current site. */
    transitionBlocked: isTransitionBlocked(),
    ...(credential?.lastErrorCode && { errorCode: credential.lastErrorCode }),
  };
}

export function getKpwAuthIdentityScope(): KpwAuthIdentityScope {
  if (state.authMode === 'unavailable') return { authMode: 'unavailable' };
  if (state.authMode === 'manual') {
    const { identityKey, reason } = state;
    return { authMode: 'manual', identityKey, reason };
  }
  const { identityKey, epoch } = state.identity;
  return { authMode: 'managed', identityKey, identityEpoch: epoch };
}

/** Returns what a new run of the tool may use. Throws `KPW_IDENTITY_CHANGED` while the account changes. */
export function captureKpwExecutionAuth(): KpwExecutionAuth {
  const captured = state;
  if (captured.authMode === 'unavailable' || isTransitionBlocked()) {
    throw new KpwManagedAuthError('KPW_IDENTITY_CHANGED');
  }
  const { signal } = captured.controller;
  if (captured.authMode === 'manual') return { mode: 'manual', signal };
  const { identity, tokenService, profileIdentityCache } = captured;
  const assertCurrent = (): void => {
    if (state !== captured || isTransitionBlocked()) {
      throw new KpwManagedAuthError('KPW_IDENTITY_CHANGED');
    }
  };
  return {
    mode: 'managed',
    signal,
    assertCurrent,
    profileIdentityCache,
    async resolveAccessTokenLease(options) {
      assertCurrent();
      const lease = await tokenService.ensureToken(identity, options);
      assertCurrent();
      return lease;
    },
    markAccessTokenRejected: (accessToken, code) =>
      tokenService.markAccessTokenRejected(identity, accessToken, code),
  };
}

/** Returns the same rights with one token, so that all commands of one run act with the same. */
export async function pinKpwExecutionAuth(
  auth: KpwExecutionAuth,
  signal?: AbortSignal,
): Promise<KpwExecutionAuth> {
  if (auth.mode === 'manual') return auth;
  const pinned = signal ? AbortSignal.any([auth.signal, signal]) : auth.signal;
  const lease = await auth.resolveAccessTokenLease({ forceRefresh: false, signal: pinned });
  return {
    ...auth,
    async resolveAccessTokenLease(request) {
      if (request.signal?.aborted || pinned.aborted) {
        throw new KpwManagedAuthError('KPW_TOKEN_FETCH_ABORTED');
      }
      auth.assertCurrent();
      return lease;
    },
  };
}

/** Fetches a new credential after a failure, as long as `isAllowed` returns true. It may also throw. */
export function retryKpwManagedCredential(isAllowed: () => boolean): Promise<void> {
  return fetchWhileAllowed(isAllowed, true);
}

/** Fetches the credential before the first command needs it, as long as `isAllowed` returns true. It may also throw. */
export function prefetchKpwManagedCredential(isAllowed: () => boolean): Promise<void> {
  return fetchWhileAllowed(isAllowed, false);
}

async function fetchWhileAllowed(isAllowed: () => boolean, forceRefresh: boolean): Promise<void> {
  const captured = state;
  const unavailable = new KpwManagedAuthError('KPW_MANAGED_PATH_UNAVAILABLE');
  if (captured.authMode !== 'managed' || !isAllowed()) throw unavailable;
  const { identity, tokenService, controller } = captured;
  const signal = forceRefresh ? undefined : controller.signal;
  await tokenService.ensureToken(identity, { forceRefresh, signal });
  if (state === captured && isAllowed()) return;
  if (state === captured) tokenService.invalidate();
  throw unavailable;
}

function isTransitionBlocked(): boolean {
  return state.authMode === 'unavailable' || runtimeSite !== kpwSiteStrategy.resolve().site;
}

function replaceState(next: RuntimeState, reason: string): void {
  const previous = state;
  state = next;
  runtimeSite = kpwSiteStrategy.resolve().site;
  identityVersion += 1;
  previous.controller.abort(new Error(`The tool’s account has changed: ${reason}`));
  const keepsService =
    previous.authMode === 'managed' &&
    next.authMode === 'managed' &&
    next.tokenService === previous.tokenService;
  if (previous.authMode === 'managed' && !keepsService) previous.tokenService.invalidate();
}
