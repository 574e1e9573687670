import { mkdir, readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { listSkillNames, replaceDirectory } from '#main/lib/extensions/skills/skill-directories.ts';
import { readNamedSkillMd, skillDocumentPath } from '#main/lib/extensions/skills/skill-document.ts';
import type { SkillDefinition } from '#platform/agent-sdk/options.ts';
import { textOf } from '../../events/wire-values.ts';

const extensionSchema = z.object({ name: z.string().regex(/^[A-Za-z0-9][\w.-]{0,127}$/) });

/** Copies an extension into the home directory, in place of an earlier version. */
export async function installExtension(source: string, home: string): Promise<void> {
  const manifest = await readFile(path.join(source, 'nuvik-extension.json'), 'utf8');
  const { name } = extensionSchema.parse(JSON.parse(manifest));
  const root = path.join(home, 'extensions');
  await mkdir(root, { recursive: true, mode: 0o700 });
  await replaceDirectory(source, path.join(root, name));
}

/** Returns the skills of the installed extensions. An invalid skill is left out. */
export async function readExtensionSkills(home: string): Promise<SkillDefinition[]> {
  const root = path.join(home, 'extensions');
  const extensions = await readdir(root).catch(() => []);
  const skills: SkillDefinition[] = [];
  for (const extension of extensions.filter((name) => !name.startsWith('.'))) {
    const directory = path.join(root, extension, 'skills');
    for (const name of await listSkillNames(directory)) {
      const file = skillDocumentPath(path.join(directory, name));
      const description = textOf((await readNamedSkillMd(file))?.data.description);
      if (description) skills.push({ name, description, file });
    }
  }
  return skills;
}
