import { mkdir, readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import {
  expandCommandTemplate,
  parseCommandDocument,
} from '#main/lib/extensions/commands/command-document.ts';
import { nuvikExtensionFile } from '#main/lib/extensions/plugin-runtime/conversions/nuvik-extension.ts';
import { readPluginManifest } from '#main/lib/extensions/plugins/package/manifest.ts';
import { createCommandRouteName } from '#main/lib/extensions/plugins/package/runtime-ids.ts';
import { listSkillNames, replaceDirectory } from '#main/lib/extensions/skills/skill-directories.ts';
import { readNamedSkillMd, skillDocumentPath } from '#main/lib/extensions/skills/skill-document.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import type { PluginCommand, SkillDefinition } from '#platform/agent-sdk/options.ts';
import type { NuvikSettings } from '#shared/agent-engines/nuvik-code.ts';
import { textOf } from '../../events/wire-values.ts';
import { extensionsDirectory } from '../contract.ts';

const extensionSchema = z.object({ name: z.string().regex(/^[A-Za-z0-9][\w.-]{0,127}$/) });

/** Copies an extension, or a plugin, into the home directory, in place of an earlier version. */
export async function installExtension(source: string, home: string): Promise<void> {
  const file = path.join(source, nuvikExtensionFile);
  const manifest = await readFile(file, 'utf8').catch(() => undefined);
  const { name } = extensionSchema.parse(
    manifest === undefined ? await readPluginManifest(source) : JSON.parse(manifest),
  );
  const root = extensionsDirectory(home);
  await mkdir(root, { recursive: true, mode: 0o700 });
  const target = path.join(root, name);
  await replaceDirectory(source, target);
  if (manifest === undefined) {
    await writeFileAtomic(path.join(target, nuvikExtensionFile), JSON.stringify({ name }));
  }
}

/** Returns the slash commands of the extensions that a launch names. */
export async function readExtensionCommands(
  home: string,
  extensions: NuvikSettings['extensions'],
): Promise<PluginCommand[]> {
  const commands = extensions.map(async ({ name, packageName }) => {
    const directory = path.join(extensionsDirectory(home), name, 'commands');
    const fileNames = await readdir(directory).catch(() => []);
    return Promise.all(
      fileNames
        .filter((fileName) => fileName.endsWith('.md'))
        .map(async (fileName): Promise<PluginCommand> => {
          const text = await readFile(path.join(directory, fileName), 'utf8');
          const { body } = parseCommandDocument(text);
          return {
            name: createCommandRouteName(packageName, fileName),
            expand: (argumentText) => expandCommandTemplate(body, argumentText),
          };
        }),
    );
  });
  return (await Promise.all(commands)).flat();
}

/** Returns the skills of the extensions in the directory. An invalid skill is left out. */
export async function readExtensionSkills(root: string): Promise<SkillDefinition[]> {
  const extensions = await readdir(root).catch(() => []);
  const skills: SkillDefinition[] = [];
  for (const extension of extensions.filter((name) => !name.startsWith('.'))) {
    const pluginRoot = path.join(root, extension);
    const directory = path.join(pluginRoot, 'skills');
    for (const name of await listSkillNames(directory)) {
      const file = skillDocumentPath(path.join(directory, name));
      const description = textOf((await readNamedSkillMd(file))?.data.description);
      if (description) skills.push({ name, description, file, pluginRoot });
    }
  }
  return skills;
}
