import { readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { SkillDefinition } from '../options.ts';
import type { FileAccess } from './file-access.ts';
import { type Tool, ToolError, defineTool } from './tool.ts';

export function skillTool(skills: SkillDefinition[], files: FileAccess): Tool {
  const list = skills.map(({ name, description }) => `- ${name}: ${description}`).join('\n');
  return defineTool({
    name: 'Skill',
    description: `Loads the instructions of a skill. Do so before you start work that one covers.\n${list}`,
    input: z.object({ skill: z.string().min(1) }),
    run: async ({ skill: name }) => {
      const skill = skills.find((known) => known.name === name);
      if (!skill) throw new ToolError(`There is no skill ${name}`);
      const directory = path.dirname(skill.file);
      const text = await readFile(skill.file, 'utf8');
      await files.allowReading(directory);
      return { content: `The files of this skill are in ${directory}\n\n${text}` };
    },
  });
}
