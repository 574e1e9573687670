import { existsSync } from 'node:fs';
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { replaceDirectory } from '#main/lib/extensions/skills/skill-directories.ts';
import {
  parseSkillMd,
  readSkillText,
  skillDocumentPath,
  updateSkillMd,
} from '#main/lib/extensions/skills/skill-document.ts';
import { createTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { copyDirRecursive } from './archives.ts';

/** Marks a skill that this module has installed. A folder without it is the user's own. */
const markerName = '.computer-use-managed';

/** Copies the runtime's skills to the user's. Each is swapped in whole, so a scan never sees half of one. */
export async function syncComputerUseSkills(
  stageDirectory: string,
  skillsDirectory: string,
  log: CategoryLogger,
): Promise<{ synced: string[]; skipped?: 'no-stage' }> {
  const entries = await readdir(stageDirectory, { withFileTypes: true }).catch(() => undefined);
  if (!entries) return { synced: [], skipped: 'no-stage' };
  await mkdir(skillsDirectory, { recursive: true });
  const synced: string[] = [];
  for (const entry of entries) {
    const { name } = entry;
    if (!entry.isDirectory() || name.startsWith('.')) continue;
    try {
      await installSkill(path.join(stageDirectory, name), path.join(skillsDirectory, name));
      synced.push(name);
    } catch (error) {
      const fields = { name, error: errorMessage(error) };
      log.warn('computer-use skill sync failed for one skill', fields);
    }
  }
  if (synced.length > 0) log.info('computer-use skills synced to user skills dir', { synced });
  return { synced };
}

async function installSkill(source: string, target: string): Promise<void> {
  if (existsSync(target) && !existsSync(path.join(target, markerName))) {
    throw new Error('The user has a skill of this name');
  }
  const copy = await createTemporaryDirectory('computer-use-skill-');
  try {
    await copyDirRecursive(source, copy);
    await writeFile(path.join(copy, markerName), '');
    if (await isDisabled(target)) await updateSkillMd(copy, { disabled: true });
    await replaceDirectory(copy, target);
  } finally {
    await rm(copy, { recursive: true, force: true });
  }
}

/** The user's choice is part of the skill's document, which each start replaces. */
async function isDisabled(skill: string): Promise<boolean> {
  const text = await readSkillText(skillDocumentPath(skill)).catch(() => '');
  return parseSkillMd(text).header.disabled === true;
}
