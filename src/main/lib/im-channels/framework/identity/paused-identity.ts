import {
  assertLocalIdentityScope,
  requireChatIdentityScope,
  runWithChatIdentityScope,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/**
 * Returns the result of an operation that the running identity has started. Waits while the identity is paused, and
 * throws if another one has replaced it.
 */
export async function awaitChatIdentityOperation<Result>(
  operation: Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  const scope = requireChatIdentityScope();
  const result = await operation;
  await assertWhenResumed(scope, signal);
  return result;
}

/** Returns a callback that runs as the identity. Each call waits while the identity is paused. */
export function bindAsyncChatIdentityCallback<Args extends unknown[], Result>(
  scope: LocalIdentityScope,
  callback: (...args: Args) => Promise<Result> | Result,
  signal?: AbortSignal,
): (...args: Args) => Promise<Result> {
  return async (...args) => {
    await assertWhenResumed(scope, signal);
    const result = await runWithChatIdentityScope(scope, async () => callback(...args));
    await assertWhenResumed(scope, signal);
    return result;
  };
}

async function assertWhenResumed(scope: LocalIdentityScope, signal?: AbortSignal): Promise<void> {
  await waitForChatIdentityScope(scope, signal);
  signal?.throwIfAborted();
  assertLocalIdentityScope(scope);
}
