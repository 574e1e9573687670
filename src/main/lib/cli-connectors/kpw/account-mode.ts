import * as z from 'zod';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { prepareNativeConnectorCredentials } from '#main/auth/account-records/connector-credentials.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { createServiceClient } from '#main/auth/api/service-client.ts';
import {
  assertLocalIdentityScope,
  captureDataOwner,
  requireChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type { CommittedAuthContextSnapshot } from '#main/auth/signed-in-account.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { trackKpwSilentAuth } from './execution/action-tracking.ts';
import { commandLineToolsChanged } from '../tool-owner.ts';
import { logoutKpw } from './execution/account.ts';
import {
  KpwAccessTokenService,
  type KpwCredentialProvider,
} from './execution/access-token-service.ts';
import {
  activateKpwManagedAuth,
  activateKpwManualAuth,
  clearKpwAuth,
  getKpwAuthIdentityScope,
  getKpwManagedAuthRuntimeSnapshot,
} from './execution/managed-auth.ts';
import { isKpwSilentAccessEnabled } from './execution/silent-access.ts';

const credentialTimeoutMs = 20_000;
const logoutTimeoutMs = 20_000;
/** Until then, the user's own account counts after the organisation's has failed. */
const retryDelayMs = 5 * 60_000;

interface Deps {
  provider: KpwCredentialProvider;
  getAccount: () => Pick<CommittedAuthContextSnapshot, 'identity' | 'isPremiumEdition'> | null;
}

/**
 * Decides for each identity whose account the tool uses: that of the organisation, which needs no sign-in, or the user's
 * own.
 */
export class KpwAccountMode {
  readonly #deps: Deps;
  readonly #choices = new SingleFlight<string, void>();
  /** The sign-in to the application for which the user prefers their own account. */
  #ownAccountFor: string | undefined;
  #lastFailure: { activationId: string; time: number } | undefined;
  #isPremiumEdition = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Returns whose account the current identity uses. That is the organisation's as soon as it can be, unless the user has
   * chosen otherwise.
   */
  async activate(): Promise<'managed' | 'manual'> {
    const scope = requireChatIdentityScope();
    if (!this.#isDecidedFor(scope)) {
      await this.#choices.run(scope.activationId, () => this.#decide(scope));
      assertLocalIdentityScope(scope);
    }
    return getKpwManagedAuthRuntimeSnapshot().authMode;
  }

  /** Lets the current identity use its own account until it signs in to the application again. */
  useOwnAccount(): void {
    const { identityKey, activationId } = requireChatIdentityScope();
    this.#ownAccountFor = activationId;
    activateKpwManualAuth(identityKey, 'own-account-selected');
  }

  /** Lets the organisation's account count again. */
  forgetChoice(): void {
    this.#ownAccountFor = undefined;
  }

  /**
   * Ends everything that runs for the account that signs out of the application. If all accounts share the tool's sign-in,
   * that ends too.
   */
  async prepareLogout(): Promise<{ success: boolean; message?: string }> {
    clearKpwAuth('nuvikwork-logout');
    // The premium edition signs in again with the same account.
    if (!isSignInShared() || this.#isPremiumEdition) return { success: true };
    return logoutKpw(AbortSignal.timeout(logoutTimeoutMs));
  }

  #isDecidedFor(scope: LocalIdentityScope): boolean {
    if (isManualFor(scope)) return !this.#shouldAskOrganization(scope);
    const current = getKpwAuthIdentityScope();
    if (current.authMode !== 'managed' || current.identityKey !== scope.identityKey) return false;
    return !getKpwManagedAuthRuntimeSnapshot().transitionBlocked && isKpwSilentAccessEnabled();
  }

  #shouldAskOrganization({ activationId }: LocalIdentityScope): boolean {
    const isMember = this.#deps.getAccount()?.identity.target === 'biz';
    if (!isMember || !isKpwSilentAccessEnabled() || this.#ownAccountFor === activationId) {
      return false;
    }
    const failure = this.#lastFailure;
    return failure?.activationId !== activationId || Date.now() - failure.time >= retryDelayMs;
  }

  async #decide(scope: LocalIdentityScope): Promise<void> {
    const { provider, getAccount } = this.#deps;
    this.#isPremiumEdition = getAccount()?.isPremiumEdition === true;
    const { identityKey, activationId } = scope;
    if (this.#shouldAskOrganization(scope)) {
      const identity = { identityKey, epoch: activationId };
      const tokenService = new KpwAccessTokenService(provider, {
        onCredentialUnavailable: () => commandLineToolsChanged.emit(),
      });
      tokenService.completeIdentityTransition(identity);
      try {
        await tokenService.ensureToken(identity, {
          signal: AbortSignal.timeout(credentialTimeoutMs),
        });
        assertLocalIdentityScope(scope);
        if (this.#ownAccountFor !== activationId) {
          activateKpwManagedAuth({ identity, tokenService });
          return;
        }
        // The user has chosen meanwhile.
        tokenService.invalidate();
      } catch (error) {
        tokenService.invalidate();
        this.#lastFailure = { activationId, time: Date.now() };
        const log = createCategoryLogger('CliConnectors');
        log.warn('Failed to get the credential of the organisation', { code: errorCode(error) });
      }
    }
    assertLocalIdentityScope(scope);
    // Another activation would end the commands that run.
    if (!isManualFor(scope)) activateKpwManualAuth(identityKey, 'identity-activated');
  }
}

function isSignInShared(): boolean {
  try {
    return captureDataOwner() === undefined;
  } catch {
    // Each identity has its own, and nobody is signed in any more.
    return false;
  }
}

function isManualFor({ identityKey }: LocalIdentityScope): boolean {
  const current = getKpwAuthIdentityScope();
  if (current.authMode !== 'manual' || current.identityKey !== identityKey) return false;
  return !getKpwManagedAuthRuntimeSnapshot().transitionBlocked;
}

export function createKpwAccountMode(): KpwAccountMode {
  const credentials = createServiceClient({
    baseUrl: () => new URL('/auth/connector-credentials', getOpenApiBaseUrl()).href,
    timeoutMs: credentialTimeoutMs,
  });
  const json = prepareNativeConnectorCredentials({ items: [{ integration_key: 'tamblo' }] });
  return new KpwAccountMode({
    provider: {
      fetchAccessToken: ({ signal }) =>
        trackKpwSilentAuth(() =>
          credentials.call({ method: 'POST', path: '', json, signal }, z.unknown()),
        ),
    },
    getAccount: () => getAuthManagerV2().getCommittedAuthContextSnapshot(),
  });
}
