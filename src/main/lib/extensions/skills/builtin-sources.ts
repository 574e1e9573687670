import path from 'node:path';
import type { CategoryLogger } from '#shared/logger.ts';
import { listSkillFolderNames } from './skill-directories.ts';

export interface BuiltinFolderEntry {
  folderName: string;
  sourceDir: string;
}

/** Returns the main source directory, which the build assembles, and the one that only the product's profile ships. */
export function getBuiltinSkillsSourceDirs(applicationRoot: string): [string, ...string[]] {
  return [
    path.join(applicationRoot, 'dist/skills'),
    path.join(applicationRoot, 'resources/profile-skills'),
  ];
}

/** Lists the folders of all sources, main first. The first source to supply a name wins. */
export async function listBuiltinSkillFolderEntries(
  sourceDirs: readonly string[],
  log: CategoryLogger,
): Promise<BuiltinFolderEntry[]> {
  const entries = new Map<string, BuiltinFolderEntry>();
  for (const sourceDir of sourceDirs) {
    for (const folderName of await listSkillFolderNames(sourceDir)) {
      if (!entries.has(folderName)) entries.set(folderName, { folderName, sourceDir });
      else {
        log.warn(
          `[Defaults] Profile skill folder ignored, main repo wins: ${folderName} (${sourceDir})`,
        );
      }
    }
  }
  return Array.from(entries.values());
}
