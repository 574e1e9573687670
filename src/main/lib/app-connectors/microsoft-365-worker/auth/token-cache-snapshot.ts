import type { Microsoft365AuthState } from '#shared/app-connectors/microsoft-365-oauth.ts';
import type { Microsoft365Auth } from './microsoft-365-auth.ts';

export interface TokenCacheSnapshot extends Microsoft365AuthState {
  /** The cache has changed since the last snapshot that was consumed. */
  dirty: boolean;
  revision: number;
}

/**
 * Returns the sign-in for the host to store. `consume` marks it as stored, unless the cache has changed since the
 * revision that the host names.
 */
export function snapshotMsalTokenCache(
  auth: Microsoft365Auth,
  { consume, revision }: { consume: boolean; revision?: number },
): TokenCacheSnapshot {
  const { cacheState, selectedAccountId } = auth;
  const snapshot = {
    msalTokenCache: auth.serializeTokenCache(),
    selectedAccount: selectedAccountId ? { accountId: selectedAccountId } : null,
    accountHint: auth.accountHint,
    dirty: cacheState.isDirty,
    revision: cacheState.revision,
  };
  if (consume && (revision ?? cacheState.revision) === cacheState.revision) {
    cacheState.isDirty = false;
  }
  return snapshot;
}
