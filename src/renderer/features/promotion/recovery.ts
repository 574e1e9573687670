import { atom, getDefaultStore } from 'jotai';
import type { PageIdentityScope } from '#renderer/platform/identity/page-identity-scope.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { StartupScreenHandle } from '#shared/promotion/records.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/** The screen that greets an account at its first start, as the promotion service returned it. */
export interface ResumedStartupScreen {
  screen: StartupScreenHandle;
  bundledRollout: true;
  owner: { activationId: string } | { userId: string };
}

export interface StartupScreenRequest {
  expectedScope?: LocalIdentityScope;
  /** Milliseconds since the epoch. */
  deadline: number;
  resumeOnboarding: true;
}

interface RecoveryDeps {
  identity: Pick<PageIdentityScope, 'capture' | 'isCurrent'>;
  beginStartupScreen: (
    request: StartupScreenRequest,
  ) => Promise<{ state: string; screen?: StartupScreenHandle }>;
}

const recoveryTimeoutMs = 3000;
const log = createPageLogger('Onboarding');

export const resumedStartupScreenAtom = atom<ResumedStartupScreen | undefined>(undefined);
const lastIdentityKeyAtom = atom<string | undefined>(undefined);

/**
 * Resumes an onboarding that was interrupted, after the window has switched to another identity. The answer is
 * dropped when it comes late or when the identity has changed again. The returned function cancels it.
 */
export function recoverOnboarding(
  { identityKey, userId, enabled }: { identityKey?: string; userId?: string; enabled: boolean },
  { identity, beginStartupScreen }: RecoveryDeps,
  store = getDefaultStore(),
): Dispose {
  let isStale = false;
  const cancel = (): void => void (isStale = true);
  const lastKey = store.get(lastIdentityKeyAtom);
  if (!identityKey || identityKey === lastKey) return cancel;
  store.set(lastIdentityKeyAtom, identityKey);
  if (!lastKey || !enabled || !userId) return cancel;

  const deadline = Date.now() + recoveryTimeoutMs;
  const captured = identity.capture();
  const { scope } = captured;
  beginStartupScreen({
    ...(scope && { expectedScope: scope }),
    deadline,
    resumeOnboarding: true,
  }).then(
    ({ state, screen }) => {
      if (state !== 'continue' || !screen || isStale) return;
      if (!identity.isCurrent(captured) || Date.now() > deadline) return;
      const owner = scope ? { activationId: scope.activationId } : { userId };
      store.set(resumedStartupScreenAtom, { screen, bundledRollout: true, owner });
    },
    (error: unknown) => {
      const errorType = error instanceof Error ? error.name : 'unknown';
      log.warn('Onboarding recovery unavailable', { errorType });
    },
  );
  return cancel;
}
