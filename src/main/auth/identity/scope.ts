import { AsyncLocalStorage } from 'node:async_hooks';
import type { Dispose } from '#shared/async/disposable.ts';
import type { Term } from '#main/lib/system/lease.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import { LocalIdentityError } from './errors.ts';

/** Provides the current identity. The account manager installs one when it starts. */
export interface LocalIdentitySource {
  readonly activeScope: LocalIdentityScope | undefined;
  /** Set while that identity's credential recovers. No scope is active in the meantime. */
  readonly pausedScope: LocalIdentityScope | undefined;
  /** Returns the active scope, or throws the `LocalIdentityError` that explains why there is none. */
  requireScope(): LocalIdentityScope;
  /** Returns a signal that fires when the identity leaves. It has fired for one that is neither active nor paused. */
  signalOf?(scope: LocalIdentityScope): AbortSignal;
  /** Resolves when the paused scope is active again, and rejects if another identity replaces it. */
  waitForScope(scope: LocalIdentityScope, signal?: AbortSignal): Promise<void>;
}

let source: LocalIdentitySource | undefined;
const chatIdentityContext = new AsyncLocalStorage<LocalIdentityScope>();

export function installLocalIdentitySource(next: LocalIdentitySource): Dispose {
  const previous = source;
  source = next;
  return () => {
    if (source === next) source = previous;
  };
}

/**
 * Returns the scope to run an operation under. Throws `IDENTITY_SCOPE_STALE` if it is not the `expected` one, so
 * that a page's request never touches the data of a user who signed in since.
 */
export function captureLocalIdentityScope(expected?: LocalIdentityScope): LocalIdentityScope {
  if (!source) throw new LocalIdentityError('IDENTITY_REQUIRED');
  const active = source.requireScope();
  if (expected && !isSameIdentityScope(active, expected)) {
    throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
  }
  return Object.freeze({ ...active });
}

/**
 * Returns the identity that owns the data of an operation, or undefined in an installation whose accounts share their
 * data. Throws as `captureLocalIdentityScope` does.
 */
export function captureDataOwner(expected?: LocalIdentityScope): LocalIdentityScope | undefined {
  return IS_LOCAL_IDENTITY_PHASE1A ? captureLocalIdentityScope(expected) : undefined;
}

/** Returns what ends with the identity. Make a `Lease` of it, and write and send through that. */
export function termOfIdentity(scope: LocalIdentityScope): Term {
  return {
    assertCurrent: () => assertLocalIdentityScope(scope),
    signal: source?.signalOf?.(scope),
  };
}

/** Throws unless the scope is active. Code with a `Lease` calls it only before effects that this does not cover. */
export function assertLocalIdentityScope(
  scope: LocalIdentityScope | undefined,
): asserts scope is LocalIdentityScope {
  if (!scope) throw new LocalIdentityError('IDENTITY_REQUIRED');
  assertScopeIsActive(scope, source);
}

/** Throws `IDENTITY_AUTHORIZATION_PAUSED` if the scope is the paused one, `IDENTITY_SCOPE_STALE` if it is gone. */
export function assertScopeIsActive(
  scope: LocalIdentityScope,
  identity: Pick<LocalIdentitySource, 'activeScope' | 'pausedScope'> | undefined,
): void {
  const { activeScope, pausedScope } = identity ?? {};
  if (pausedScope) {
    const isPaused = isSameIdentityScope(pausedScope, scope);
    throw new LocalIdentityError(
      isPaused ? 'IDENTITY_AUTHORIZATION_PAUSED' : 'IDENTITY_SCOPE_STALE',
    );
  }
  if (!activeScope || !isSameIdentityScope(activeScope, scope)) {
    throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
  }
}

/** Runs `work`, and everything that it calls or awaits, under the scope. */
export function runWithChatIdentityScope<Result>(
  scope: LocalIdentityScope,
  work: () => Result,
): Result {
  return chatIdentityContext.run(scope, work);
}

export function getChatIdentityScope(): LocalIdentityScope | undefined {
  return chatIdentityContext.getStore();
}

/**
 * Returns the identity of the running operation, else the one that is signed in, also while its credential recovers.
 * Returns undefined if there is none.
 */
export function findIdentityScope(): LocalIdentityScope | undefined {
  return getChatIdentityScope() ?? source?.activeScope ?? source?.pausedScope;
}

/** Returns the scope of the running operation. Throws if it is missing or no longer active. */
export function requireChatIdentityScope(): LocalIdentityScope {
  const scope = getChatIdentityScope();
  assertLocalIdentityScope(scope);
  return scope;
}

/** Returns the owner of the running operation's data. Throws as `requireChatIdentityScope` does. */
export function requireDataOwner(): LocalIdentityScope | undefined {
  return IS_LOCAL_IDENTITY_PHASE1A ? requireChatIdentityScope() : undefined;
}

/**
 * Returns a check that throws once the identity of the running operation is no longer active. Outside an operation, it
 * watches the identity that is active now.
 */
export function guardCurrentIdentity(): () => void {
  const scope = getChatIdentityScope() ?? source?.activeScope;
  return () => {
    if (scope) assertLocalIdentityScope(scope);
  };
}

/** Returns whether the scope is paused until its credential recovers. */
export function isIdentityPaused(scope: LocalIdentityScope): boolean {
  const paused = source?.pausedScope;
  return paused !== undefined && isSameIdentityScope(paused, scope);
}

/** Waits while the scope is paused. Throws if it is stale. */
export async function waitForChatIdentityScope(
  scope: LocalIdentityScope | undefined,
  signal?: AbortSignal,
): Promise<void> {
  signal?.throwIfAborted();
  try {
    assertLocalIdentityScope(scope);
  } catch (error) {
    if (!hasErrorCode(error, 'IDENTITY_AUTHORIZATION_PAUSED') || !scope || !source) throw error;
    await source.waitForScope(scope, signal);
  }
}

/**
 * Runs a step. If a pause of the identity made it fail, the step runs again when the identity is active. It must leave
 * nothing half done.
 */
export async function repeatAfterPause<Result>(
  scope: LocalIdentityScope | undefined,
  step: () => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  for (;;) {
    try {
      return await step();
    } catch (error) {
      // The pause may be over before the failure arrives.
      const isOfPause =
        hasErrorCode(error, 'IDENTITY_AUTHORIZATION_PAUSED') || (scope && isIdentityPaused(scope));
      if (!isOfPause) throw error;
      await waitForChatIdentityScope(scope, signal);
    }
  }
}
