import { setTimeout } from 'node:timers/promises';
import { linkedAbort, untilAborted } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

interface ScopeSource {
  assertLocalIdentityScope(scope: LocalIdentityScope): void;
  onLocalIdentityStatusChanged(listener: () => void): Dispose;
}

const retryDelayMs = 5000;

/**
 * Waits before a model credential is requested again. Rejects as soon as the scope becomes stale; a paused
 * scope keeps waiting.
 */
export async function waitForRuntimeCredentialRetry(
  manager: ScopeSource,
  scope: LocalIdentityScope,
  signal?: AbortSignal,
): Promise<void> {
  const waiting = linkedAbort(signal);
  const check = (): void => {
    try {
      manager.assertLocalIdentityScope(scope);
    } catch (error) {
      if (!hasErrorCode(error, 'IDENTITY_AUTHORIZATION_PAUSED')) waiting.abort(error);
    }
  };
  const unsubscribe = manager.onLocalIdentityStatusChanged(check);
  check();
  const elapsed = setTimeout(retryDelayMs, undefined, { ref: false });
  await untilAborted(elapsed, waiting.signal).finally(unsubscribe);
}
