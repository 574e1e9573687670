import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { collectPackageFiles } from '#main/lib/extensions/plugins/package/package-files.ts';
import { repairSkillMd } from '#main/lib/extensions/skills/repair-skill-md.ts';
import { skillDocumentName } from '#main/lib/extensions/skills/skill-document.ts';
import { getAwarenessDir } from '#main/lib/memory/store/awareness-paths.ts';
import { STRIPPED_FILE_NAMES, TOP_LEVEL_MEMORY_FILE_NAMES } from './halvo-format.ts';
import {
  copyHalvoFileWithRewrite,
  createHalvoDataRootRewriter,
  type HalvoDataLocation,
  type Rewrite,
} from './rewrite-paths.ts';

/** Returns a function that leads references between memory files to where they are after an import. */
export function createHalvoMemoryRewriter(source: HalvoDataLocation): Rewrite {
  return createHalvoDataRootRewriter(source, getAwarenessDir(), isMigratedMemoryReference);
}

/** Copies a skill's folder without links, without what tools leave in it, and without what only Halvo uses. */
export async function stageSkillDirectory({
  sourceDirectory,
  stagedDirectory,
  rewrite,
}: {
  sourceDirectory: string;
  stagedDirectory: string;
  rewrite: Rewrite;
}): Promise<void> {
  for (const { source, relative } of await collectPackageFiles(sourceDirectory, true)) {
    const name = path.basename(relative);
    if (STRIPPED_FILE_NAMES.has(name)) continue;
    const target = path.join(stagedDirectory, relative);
    await mkdir(path.dirname(target), { recursive: true });
    await copyHalvoFileWithRewrite(source, target, rewrite);
    if (name === skillDocumentName) await repairSkillMd(path.dirname(target));
  }
}

function isMigratedMemoryReference(relativePath: string): boolean {
  const names: readonly string[] = TOP_LEVEL_MEMORY_FILE_NAMES;
  return names.includes(relativePath) || /^memory\/[^./][^/]*\.md$/.test(relativePath);
}
