import { readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { isPathInside } from '#platform/system/path-inside.ts';
import { decodeText } from '#shared/decode-text.ts';
import { completeName, describeUnknown } from '#shared/mcp/similar-names.ts';
import type { SkillDefinition } from '../options.ts';
import { escapeReminderTags } from '../reminder.ts';
import type { FileAccess } from './file-access.ts';
import { type Tool, defineTool } from './tool.ts';

/** The model has chosen the skill by the name and description that stand there. */
const frontmatter = /^---\r?\n[^]*?\r?\n---\r?\n\s*/;

export function skillTool(skills: SkillDefinition[], files: FileAccess): Tool {
  // Anybody can have written a skill. Its description must pass neither for another one's nor for the host's words.
  const describe = ({ name, description }: SkillDefinition): string =>
    `- ${name}: ${description.replaceAll(/\s+/g, ' ')}`;
  const list = escapeReminderTags(skills.map(describe).join('\n'));
  return defineTool({
    name: 'Skill',
    description: `Loads the instructions of a skill. Do so before you start work that one covers.\n${list}`,
    input: z.object({ skill: z.string().min(1) }),
    run: async ({ skill: name }) => {
      const names = skills.map((known) => known.name);
      const skill =
        skills.find((known) => known.name === name) ??
        skills.find(({ aliases }) => aliases?.includes(name)) ??
        skills[names.indexOf(completeName(name, names))] ??
        findByWord(skills, name);
      if (!skill) {
        const wanted = name.toLowerCase();
        const fitting = skills.filter((known) => known.description.toLowerCase().includes(wanted));
        const hint = fitting.map((known) => known.name).join(', ');
        throw new Error(
          hint
            ? `There is no skill ${name}. These mention it: ${hint}`
            : describeUnknown('skill', name, names),
        );
      }
      const directory = path.dirname(skill.file);
      const realDirectory = await files.resolve(directory);
      const realFile = await files.resolve(skill.file);
      // The document may have been replaced by a link to any other file since it was listed.
      if (!isPathInside(realDirectory, realFile)) throw new Error(`There is no skill ${name}`);
      const text = (await decodeText(await readFile(realFile))).replace(frontmatter, '');
      // A folder that links out of the skills root could be the user's home, so reading it needs approval.
      const allowUnlessLinked = async (folder: string): Promise<void> => {
        const parent = await files.resolve(path.dirname(folder));
        if (isPathInside(parent, await files.resolve(folder))) await files.allowReading(folder);
      };
      await allowUnlessLinked(directory);
      const { pluginRoot } = skill;
      if (pluginRoot) await allowUnlessLinked(pluginRoot);
      // Agents copy the folder into commands, where bash drops backslashes and splits at spaces.
      const folder = directory.replaceAll(path.sep, '/');
      const complete = text.replaceAll(/…(\/[\w./-]*)/g, (_match, file: string) =>
        quoteIfNeeded(folder + file),
      );
      const instructions = pluginRoot ? fillInPluginRoot(complete, pluginRoot) : complete;
      return {
        content: `The files of this skill are in ${quoteIfNeeded(folder)}\n\n${instructions}`,
      };
    },
  });
}

/** Models ask for "excel" when they mean "xlsx". Returns the only skill whose description has the word. */
function findByWord(skills: SkillDefinition[], word: string): SkillDefinition | undefined {
  const [found, ...others] = skills.filter(({ description }) =>
    description
      .toLowerCase()
      .split(/[^\p{L}\d]+/u)
      .includes(word.toLowerCase()),
  );
  return others.length === 0 ? found : undefined;
}

/** Skills name their files as "…/scripts/docx.mjs", mostly in commands, which models copy as they are. */
function quoteIfNeeded(file: string): string {
  return /^[\w./:@+-]+$/.test(file) ? file : `"${file}"`;
}

/** Plugins are written for several programs, each of which has its own name for this variable. */
function fillInPluginRoot(text: string, pluginRoot: string): string {
  return text.replaceAll(
    /\$(?:\{(?:CLAUDE|DOVRI)_PLUGIN_ROOT\}|(?:CLAUDE|DOVRI)_PLUGIN_ROOT\b)/g,
    () => pluginRoot,
  );
}
