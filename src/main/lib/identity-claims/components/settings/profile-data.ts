import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { profileIdentityResourceDirectories } from '#main/lib/data/paths/profile-resources.ts';
import { readIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { errorCode } from '#shared/errors.ts';
import type { IdentityClaim, OpenClaimComponent } from '../component.ts';
import { exists, type FolderPlace, openOptionalFolders } from '../folders/claimed-folder.ts';
import {
  type BusinessMigrationContext,
  planBrandMigration,
  planDashboardMigration,
  planReferenceKitMigration,
  type ResourceCopyItem,
} from './migration-plans.ts';

/** Copies the brand memory, reference kits, slide templates and the dashboards that the user has assigned. */
export const openProfileData: OpenClaimComponent = async (claim) => {
  const { roots: source } = claim.source;
  const { signal } = claim;
  const context: BusinessMigrationContext = {
    source,
    signal,
    extensionIds: [...claim.extensionIds],
  };
  const items = await planDashboardMigration(context);
  if (claim.isClaimant) {
    items.push(...(await planBrandMigration(context)));
    items.push(...(await planReferenceKitMigration(context)));
  }
  const known = profileIdentityResourceDirectories();
  const places: FolderPlace[] = [];
  for (const item of items.filter(({ resource }) => known.includes(resource))) {
    places.push(...(await placeItem(claim, item)));
  }
  if (claim.isClaimant) {
    const templates = 'slides-templates';
    const from = PathManager.sharedSdkResourceDirectory(source.sdkRoot, templates);
    places.push(...(await placeContents({ from, to: claim.directory(templates), key: templates })));
  }
  return openOptionalFolders(claim, 'settings', places);
};

async function placeItem(
  claim: IdentityClaim,
  { from, resource, relativeTarget = '', exclude }: ResourceCopyItem,
): Promise<FolderPlace[]> {
  const { sdkRoot } = claim.roots;
  const isLegacy = PathManager.usesLegacyFreshIdentityLayout(sdkRoot, readIdentityStartupRoots());
  const root = PathManager.profileResourceDirectory(sdkRoot, claim.identityKey, resource, isLegacy);
  const key = path.posix.join(resource, relativeTarget);
  return placeContents({ from, to: path.join(root, relativeTarget), key, exclude });
}

/** If the identity has such a folder already, it receives what is missing in it. */
async function placeContents({
  from,
  to,
  key,
  exclude,
}: {
  from: string;
  to: string;
  key: string;
  exclude?: readonly string[];
}): Promise<FolderPlace[]> {
  if (!exclude && !(await exists(to))) return [{ sourceKey: key, source: from, target: to }];
  const names = await readdir(from).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  });
  return names
    .filter((name) => !exclude?.includes(name))
    .map((name) => ({
      sourceKey: `${key}/${name}`,
      source: path.join(from, name),
      target: path.join(to, name),
    }));
}
