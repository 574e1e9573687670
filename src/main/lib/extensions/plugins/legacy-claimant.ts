import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import type { IdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import type { AssertCurrent } from '#main/lib/system/claim-files/source-root.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Context {
  startup: IdentityStartupRoots | null;
  sdkRoot: string;
  scope: Pick<LocalIdentityScope, 'identityKey'>;
  assertCurrent: AssertCurrent;
  /** Returns the identity that owns the plugins of the shared directories. Throws if that is unknown. */
  readOwner: (userData: string) => string;
  log: CategoryLogger;
}

/**
 * Returns whether an identity owns the plugins that all accounts shared before, or undefined if there are no
 * such plugins in this layout.
 */
export function isLegacyClaimant({
  startup,
  sdkRoot,
  scope,
  assertCurrent,
  readOwner,
  log,
}: Context): boolean | undefined {
  if (!startup || !PathManager.usesLegacyFreshIdentityLayout(sdkRoot, startup)) return undefined;
  assertCurrent();
  let owner: string;
  try {
    owner = readOwner(startup.source.userData);
  } catch (error) {
    assertCurrent();
    const message =
      'Skipping legacy personal plugin inheritance because its owner could not be determined';
    log.warn(message, { error: errorMessage(error) });
    return false;
  }
  assertCurrent();
  return owner === scope.identityKey;
}
