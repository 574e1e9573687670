import path from 'node:path';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { isClaimPathWithin, physicalPath } from '#main/lib/system/claim-files/path-key.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';

type Root = keyof SelectiveRoots;
type Declaration = typeof profileDefinition.static.sharedMigrationDirectories;

/** A directory outside the identities that the product keeps for all accounts. */
export interface SharedMigrationDirectory {
  root: Root;
  path: string;
  directory: string;
}

const roots: readonly Root[] = ['sdkRoot', 'userData'];

/** Returns the directories that the profile declares. Throws if they are invalid or overlap. */
export function resolveProfileSharedDirectories(
  sources: SelectiveRoots,
  declaration: Declaration = profileDefinition.static.sharedMigrationDirectories,
): SharedMigrationDirectory[] {
  const directories = (declaration ?? []).map(({ root, path: relative }) => {
    const directory = roots.includes(root) && path.join(sources[root], path.normalize(relative));
    if (!directory || !isClaimPathWithin(sources[root], directory)) {
      throw new IdentityClaimError('CLAIM_PROFILE_SHARED_PATH_INVALID');
    }
    return { root, path: path.normalize(relative), directory };
  });
  for (const [index, one] of directories.entries()) {
    for (const other of directories.slice(index + 1)) {
      if (one.root === other.root && overlap(one.directory, other.directory)) {
        throw new IdentityClaimError('CLAIM_PROFILE_SHARED_PATH_OVERLAP');
      }
    }
  }
  return directories;
}

/** Throws if a claim that writes into other roots would write into a shared directory. */
export function assertProfileSharedTargets(
  sources: SelectiveRoots,
  targets: SelectiveRoots,
  declaration?: Declaration,
): void {
  const directories = resolveProfileSharedDirectories(sources, declaration);
  if (directories.length === 0) return;
  const moved = roots.filter((root) => physicalPath(sources[root]) !== physicalPath(targets[root]));
  const targetRoots = moved.map((root) => physicalPath(targets[root]));
  for (const { root, directory } of directories) {
    const physical = physicalPath(directory);
    if (moved.includes(root) && targetRoots.some((target) => overlap(physical, target))) {
      throw new IdentityClaimError('CLAIM_PROFILE_SHARED_TARGET_OVERLAP');
    }
  }
}

function overlap(one: string, other: string): boolean {
  return isClaimPathWithin(one, other) || isClaimPathWithin(other, one);
}
