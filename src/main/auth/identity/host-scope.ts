import type { LocalIdentityScope } from '#shared/identity.ts';
import { assertLocalIdentityScope } from './scope.ts';

/** Returns whether the scope belongs to the identity that is signed in and active now. */
export function isIdentityHostScopeCurrent(scope: LocalIdentityScope): boolean {
  try {
    assertLocalIdentityScope(scope);
    return true;
  } catch {
    return false;
  }
}
