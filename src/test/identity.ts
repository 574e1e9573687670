import { installLocalIdentitySource, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

export function testIdentityScope(name = 'owner'): LocalIdentityScope {
  return {
    identityKey: `v2:["test","personal",${JSON.stringify(name)},null]`,
    identityVersion: 1,
    activationId: `activation-${name}`,
  };
}

/** Signs the named user in until the returned function is called. */
export function installTestIdentity(name?: string): Dispose {
  const scope = testIdentityScope(name);
  return followTestIdentity(() => scope);
}

/** Signs in whoever `getScope` returns at the time, until the returned function is called. */
export function followTestIdentity(getScope: () => LocalIdentityScope | undefined): Dispose {
  return installLocalIdentitySource({
    get activeScope() {
      return getScope();
    },
    pausedScope: undefined,
    requireScope: () => getScope()!,
    waitForScope: async () => {},
  });
}

/** Runs `work` with the named user signed in. A nested call switches the user and switches back afterwards. */
export function runWithTestIdentity<Result>(work: () => Result, name?: string): Result {
  const signOut = installTestIdentity(name);
  let isPending = false;
  try {
    const result = runWithChatIdentityScope(testIdentityScope(name), work);
    if (!(result instanceof Promise)) return result;
    isPending = true;
    return result.finally(signOut) as Result;
  } finally {
    if (!isPending) signOut();
  }
}
