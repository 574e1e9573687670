import { sha256Hex } from '#main/lib/system/digest.ts';
import { LocalIdentityError } from './errors.ts';

interface SessionUser {
  id?: string | null;
  isBiz?: boolean;
  orgId?: string | null;
}

/**
 * Returns the digest that identifies the owner of a session when identities share their storage. Throws
 * `IDENTITY_UNVERIFIED` for a member of an organisation whose organisation is unknown.
 */
export function sharedSessionIdentityDigest(user: SessionUser | undefined): string {
  if (user?.isBiz && !user.orgId) throw new LocalIdentityError('IDENTITY_UNVERIFIED');
  return sha256Hex(accountKey(user));
}

/** Remembers the digest of the last account, because every read and write of a message asks for it. */
export class SharedOwnerCache {
  #last: { key: string; digest: string } | undefined;

  digestOf(user: SessionUser | undefined): string {
    const key = accountKey(user);
    if (this.#last?.key !== key) this.#last = { key, digest: sharedSessionIdentityDigest(user) };
    return this.#last.digest;
  }
}

function accountKey({ id = null, isBiz, orgId = null }: SessionUser = {}): string {
  return JSON.stringify(isBiz ? [id, 'organization', orgId] : [id, 'personal', null]);
}
