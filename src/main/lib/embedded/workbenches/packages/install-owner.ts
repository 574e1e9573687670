import { assertLocalIdentityScope, requireDataOwner } from '#main/auth/identity/scope.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/** The identity that an operation on packages started under. */
export interface VadavorInstallOwner {
  /** Null if all accounts share their packages. */
  readonly scope: Readonly<LocalIdentityScope> | null;
  /** Differs for each activation of an identity. */
  readonly key: string;
  /** Throws once that identity is no longer active. */
  assertCurrent(): void;
}

/** Returns the owner of the running operation. Throws `IDENTITY_REQUIRED` if it runs for nobody. */
export function captureVadavorInstallOwner(): VadavorInstallOwner {
  const current = requireDataOwner();
  if (!current) return { scope: null, key: 'shared', assertCurrent() {} };
  const scope = Object.freeze({ ...current });
  const { identityKey, activationId, identityVersion } = scope;
  return {
    scope,
    key: sha256Hex(JSON.stringify([identityKey, activationId, identityVersion])),
    assertCurrent: () => assertLocalIdentityScope(scope),
  };
}
