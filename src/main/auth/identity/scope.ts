import { AsyncLocalStorage } from 'node:async_hooks';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorCode } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import { LocalIdentityError } from './errors.ts';

/** Knows who is signed in. The account service installs itself when it starts. */
export interface LocalIdentitySource {
  readonly activeScope: LocalIdentityScope | undefined;
  /** Set while the credential of that identity recovers; nobody is active meanwhile. */
  readonly pausedScope: LocalIdentityScope | undefined;
  /** The active scope, or the `LocalIdentityError` that says why there is none. */
  requireScope(): LocalIdentityScope;
  /** Resolves when the paused scope is active again, rejects when another identity took its place. */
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
 * The scope to start an operation under. A request from a page says under which scope it was issued, so
 * that it never works on the data of whoever signed in meanwhile.
 */
export function captureLocalIdentityScope(expected?: LocalIdentityScope): LocalIdentityScope {
  if (!source) throw new LocalIdentityError('IDENTITY_REQUIRED');
  const active = source.requireScope();
  if (expected && !isSameIdentityScope(active, expected)) {
    throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
  }
  return Object.freeze({ ...active });
}

/** Call it after every wait and before every write of an operation that captured the scope. */
export function assertLocalIdentityScope(
  scope: LocalIdentityScope | undefined,
): asserts scope is LocalIdentityScope {
  if (!scope) throw new LocalIdentityError('IDENTITY_REQUIRED');
  const { activeScope, pausedScope } = source ?? {};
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

/** Everything that the work calls, also after its waits, acts for this identity. */
export function runWithChatIdentityScope<Result>(
  scope: LocalIdentityScope,
  work: () => Result,
): Result {
  return chatIdentityContext.run(scope, work);
}

export function getChatIdentityScope(): LocalIdentityScope | undefined {
  return chatIdentityContext.getStore();
}

/** The scope of the running operation, which is still current. */
export function requireChatIdentityScope(): LocalIdentityScope {
  const scope = getChatIdentityScope();
  assertLocalIdentityScope(scope);
  return scope;
}

/** Whether its work stands still until the user has signed in again. */
export function isIdentityPaused(scope: LocalIdentityScope): boolean {
  const paused = source?.pausedScope;
  return paused !== undefined && isSameIdentityScope(paused, scope);
}

/** Lets an operation sit out the recovery of its identity's credential. */
export async function waitForChatIdentityScope(
  scope: LocalIdentityScope | undefined,
  signal?: AbortSignal,
): Promise<void> {
  signal?.throwIfAborted();
  try {
    assertLocalIdentityScope(scope);
  } catch (error) {
    if (errorCode(error) !== 'IDENTITY_AUTHORIZATION_PAUSED' || !scope || !source) throw error;
    await source.waitForScope(scope, signal);
  }
}
