import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { sharedSessionIdentityDigest } from '#main/auth/identity/shared-owner.ts';

interface SharedSession {
  sessionId: string | null;
  /** The shared owner digest that was stored with the session. */
  owner: unknown;
}

interface Accounts {
  captureStrictAuthOperationIdentity(): (() => boolean) | null;
  getUser(): Parameters<typeof sharedSessionIdentityDigest>[0];
}

export interface ForkIdentityDeps {
  /** Returns whether the application started with storage that all identities share. */
  isSharedMode: () => boolean;
  getAccounts: () => Accounts | undefined;
}

/** Proves that a shared engine session belongs to the signed-in user. Its checks throw `IDENTITY_SCOPE_STALE`. */
export interface ForkRuntimeIdentity {
  owner: string;
  assertCurrent(): void;
  assertSource(source: SharedSession): void;
}

/** Returns null unless storage is shared and the signed-in user owns the source's engine session. */
export function captureForkRuntimeIdentity(
  source: SharedSession,
  sessionId: string,
  { isSharedMode, getAccounts }: ForkIdentityDeps,
): ForkRuntimeIdentity | null {
  if (!isSharedMode() || source.sessionId !== sessionId) return null;
  const accounts = getAccounts();
  const isSameIdentity = accounts?.captureStrictAuthOperationIdentity();
  if (!accounts || !isSameIdentity) return null;
  const owner = readOwner(accounts);
  if (owner === undefined || owner !== source.owner) return null;
  const assertCurrent = (): void =>
    assertFresh(getAccounts() === accounts && isSameIdentity() && readOwner(accounts) === owner);
  assertCurrent();
  return {
    owner,
    assertCurrent,
    assertSource(other) {
      assertCurrent();
      assertFresh(other.sessionId === sessionId && other.owner === owner);
    },
  };
}

function readOwner(accounts: Accounts): string | undefined {
  try {
    return sharedSessionIdentityDigest(accounts.getUser());
  } catch {
    // A member of an unknown organisation has no digest, and so owns no session.
    return undefined;
  }
}

function assertFresh(isFresh: boolean): void {
  if (!isFresh) throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
}
