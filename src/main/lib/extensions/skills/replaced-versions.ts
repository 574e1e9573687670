import { randomUUID } from 'node:crypto';
import { cp, rm } from 'node:fs/promises';
import path from 'node:path';
import { digestSkillDirectory } from './defaults/tree-digest.ts';
import { installedDigestKey } from './skill-directories.ts';
import { readNamedSkillMd, skillDocumentPath, updateSkillMd } from './skill-document.ts';

/** Moves a folder to the trash. `name` says what it holds. */
export type MoveToTrash = (directory: string, name: string) => Promise<void>;

/** Records a skill's content before it is installed, so that an update can tell whether the user has changed it. */
export async function recordInstalledContent(skillDir: string): Promise<void> {
  await updateSkillMd(skillDir, { [installedDigestKey]: await digestSkillDirectory(skillDir) });
}

/** Returns whether the skill differs from what was installed, or undefined if that was not recorded. */
export async function isSkillEdited(skillDir: string): Promise<boolean | undefined> {
  const document = await readNamedSkillMd(skillDocumentPath(skillDir)).catch(() => undefined);
  const recorded = document?.data[installedDigestKey];
  if (typeof recorded !== 'string') return undefined;
  return recorded !== (await digestSkillDirectory(skillDir));
}

/** Puts a copy of the folder into the trash before the folder is replaced or removed. */
export async function copyToTrash(
  directory: string,
  moveToTrash: MoveToTrash,
  { except = [] }: { except?: readonly string[] } = {},
): Promise<void> {
  const { dir, base } = path.parse(directory);
  // Each drive has its own trash, and that of the temporary files may be emptied at the next start.
  const holder = path.join(dir, `.new-${base}-${randomUUID()}`);
  const copy = path.join(holder, base);
  try {
    await cp(directory, copy, {
      recursive: true,
      verbatimSymlinks: true,
      filter: (file) => !except.includes(path.basename(file)),
    });
    await moveToTrash(copy, base);
  } finally {
    await rm(holder, { recursive: true, force: true });
  }
}
