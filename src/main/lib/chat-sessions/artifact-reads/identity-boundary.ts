import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import {
  createNuvikWorkApiConfig,
  onNuvikWorkApiConfigChanged,
} from '#main/lib/config/product-api/api-config.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

const accountEvents = [
  'onAuthReadinessChanged',
  'onLocalIdentityStatusChanged',
  'onAuthContextChanged',
  'onAuthContextCleared',
] as const;

type Accounts = Pick<AuthManager, 'getBusinessIdentityReadiness'> &
  Record<(typeof accountEvents)[number], (listener: () => void) => Dispose>;

interface Environment {
  currentAccountManager: () => Accounts | undefined;
  getAppModeId: () => string;
  getBaseUrl: () => string;
  onApiConfigChanged: (listener: () => void) => Dispose;
}

interface ReadScope {
  /** Throws if the read may no longer deliver its result. */
  assertCurrent(): void;
}

const applicationEnvironment: Environment = {
  currentAccountManager: getAuthManagerV2,
  getAppModeId: () => AppProfile.appModeId,
  getBaseUrl: () => createNuvikWorkApiConfig().baseUrl,
  onApiConfigChanged: onNuvikWorkApiConfigChanged,
};

/** Notes the identity, mode and service of a read. `assertCurrent` throws `IDENTITY_SCOPE_STALE` if one changes. */
export function captureArtifactIdentityBoundary(
  accounts: Accounts,
  { currentAccountManager, getAppModeId, getBaseUrl } = applicationEnvironment,
): ReadScope & { boundaryKey: string | null } {
  const { boundaryKey } = accounts.getBusinessIdentityReadiness();
  const appModeId = getAppModeId();
  const baseUrl = getBaseUrl();
  return {
    boundaryKey,
    assertCurrent() {
      const isCurrent =
        currentAccountManager() === accounts &&
        accounts.getBusinessIdentityReadiness().boundaryKey === boundaryKey &&
        getAppModeId() === appModeId &&
        getBaseUrl() === baseUrl;
      if (!isCurrent) throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
    },
  };
}

/** Calls `onRecovered` whenever the sign-in has recovered under the same boundary, and `onLost` at most once. */
export function watchArtifactReadRecovery(
  readScope: ReadScope,
  onRecovered: () => void,
  onLost: () => void,
  environment = applicationEnvironment,
): Dispose {
  const accounts = environment.currentAccountManager();
  if (!accounts) {
    onLost();
    return () => {};
  }
  const boundary = captureArtifactIdentityBoundary(accounts, environment);
  let isActive = true;
  let wasRecovering = false;
  const evaluate = (): void => {
    if (!isActive) return;
    const { state } = accounts.getBusinessIdentityReadiness();
    // The read's own scope is paused during a recovery, so it counts only afterwards.
    if (!holds(boundary) || state === 'unavailable' || (state === 'ready' && !holds(readScope))) {
      isActive = false;
      onLost();
      return;
    }
    const hasRecovered = wasRecovering && state === 'ready';
    wasRecovering = state === 'recovering';
    if (hasRecovered) onRecovered();
  };
  const subscriptions = [
    ...accountEvents.map((event) => accounts[event](evaluate)),
    environment.onApiConfigChanged(evaluate),
  ];
  evaluate();
  return () => {
    isActive = false;
    disposeAll(subscriptions);
  };
}

function holds(scope: ReadScope): boolean {
  try {
    scope.assertCurrent();
    return true;
  } catch {
    return false;
  }
}
