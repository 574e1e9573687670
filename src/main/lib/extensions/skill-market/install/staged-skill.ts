import { readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { CodedError } from '#shared/errors.ts';
import { assertPlainNames } from '#shared/package-names.ts';
import { assertSharedExtensionPackage } from '../../plugins/package/shared-package.ts';
import { assertResourceTree } from '../../skills/resource-tree.ts';
import { repairSkillMd } from '../../skills/repair-skill-md.ts';
import { parseSkillMd, readSkillText, skillDocumentPath } from '../../skills/skill-document.ts';

/** The largest skill that may be installed, unpacked. */
const packageLimits = { maxEntries: 4000, maxBytes: 128 * 1024 * 1024 };

/** Unpacks a package into an empty directory and returns the skill's folder. Throws if it is not safe to install. */
export async function unpackSkill(archive: string | Buffer, directory: string): Promise<string> {
  await unpackZip(archive, directory, packageLimits);
  const skillDir = await findSkillDir(directory);
  if (!skillDir) throw new CodedError('SKILL_PACKAGE_INVALID', { details: { reason: 'SKILL.md' } });
  await rm(path.join(skillDir, '__MACOSX'), { recursive: true, force: true });
  await admitStagedSkill(skillDir);
  return skillDir;
}

/**
 * Throws if the folder holds links or too much, or claims to be an organisation's skill. Repairs a document that only
 * other applications accept.
 */
export async function admitStagedSkill(skillDir: string): Promise<void> {
  await assertResourceTree(skillDir);
  await repairSkillMd(skillDir);
  await assertSharedExtensionPackage(skillDir, 'skills');
  const { header } = parseSkillMd(await readSkillText(skillDocumentPath(skillDir)));
  assertPlainNames([header.name, header.nameZh, header.nameEn]);
}

/** Returns the folder that holds SKILL.md: the directory itself or one of its visible subdirectories. */
export async function findSkillDir(directory: string): Promise<string | null> {
  if (await holdsSkill(directory)) return directory;
  for (const entry of await readdir(directory, { withFileTypes: true })) {
    if (!entry.isDirectory() || entry.name.startsWith('.') || entry.name === '__MACOSX') continue;
    const child = path.join(directory, entry.name);
    if (await holdsSkill(child)) return child;
  }
  return null;
}

async function holdsSkill(directory: string): Promise<boolean> {
  const found = await stat(skillDocumentPath(directory)).catch(() => undefined);
  return found?.isFile() ?? false;
}
