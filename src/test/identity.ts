import { installLocalIdentitySource, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

export function testIdentityScope(name = 'owner'): LocalIdentityScope {
  return {
    identityKey: `v2:["test","personal",${JSON.stringify(name)},null]`,
    identityVersion: 1,
    activationId: `activation-${name}`,
  };
}

/** Runs `work` with the named user signed in. A nested call switches the user and switches back afterwards. */
export function runWithTestIdentity<Result>(work: () => Result, name?: string): Result {
  const scope = testIdentityScope(name);
  const signOut = installLocalIdentitySource({
    activeScope: scope,
    pausedScope: undefined,
    requireScope: () => scope,
    waitForScope: async () => {},
  });
  let isPending = false;
  try {
    const result = runWithChatIdentityScope(scope, work);
    if (!(result instanceof Promise)) return result;
    isPending = true;
    return result.finally(signOut) as Result;
  } finally {
    if (!isPending) signOut();
  }
}
