import {
  assertLocalIdentityScope,
  captureDataOwner,
  getChatIdentityScope,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { getDevizovevPath, pathManager } from '#main/lib/data/paths/path-manager.ts';
import { t } from '#main/lib/desktop/language.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { kpwSiteStrategy, toKpwDirectoryVariables } from './kpw-site.ts';

/** For whom, and on which site, an operation of the tool runs. */
export interface KpwLocalOperation {
  /** Null in an installation whose accounts share their data. */
  readonly scope: LocalIdentityScope | null;
  /** The variables that lead the tool to the identity's data. */
  readonly env: Readonly<Record<string, string>>;
  /** Throws if the identity or the site has changed. Call it after every wait. */
  readonly assertCurrent: () => void;
  /** Does the same, but waits first while the identity's authorisation is renewed. */
  readonly waitUntilCurrent: (signal?: AbortSignal) => Promise<void>;
}

/** Throws `IDENTITY_REQUIRED` if nobody is signed in, and `IDENTITY_SCOPE_STALE` if the caller's identity has left. */
export function captureKpwLocalOperation(): KpwLocalOperation {
  const { site, hostOAuth } = kpwSiteStrategy.resolve();
  const scope = captureDataOwner(getChatIdentityScope());
  const own = pathManager.getKpwCliPaths(scope?.identityKey);
  // Without a directory of its own, the tool uses its default one. There it would not find an international site.
  const directory = own?.config ?? (hostOAuth ? getDevizovevPath('connectors', 'kpw') : undefined);
  const assertCurrent = (): void => {
    if (kpwSiteStrategy.resolve().site !== site) {
      throw new Error(t('connectorMessage.kpw.siteChanged'));
    }
    if (scope) assertLocalIdentityScope(scope);
  };
  return {
    scope: scope ?? null,
    env: Object.freeze(directory === undefined ? {} : toKpwDirectoryVariables(directory)),
    assertCurrent,
    async waitUntilCurrent(signal) {
      if (scope) await waitForChatIdentityScope(scope, signal);
      assertCurrent();
    },
  };
}
