import * as z from 'zod';
import { parseShortYaml } from '#platform/system/short-yaml.ts';
import { isNuvikWorkError, NuvikWorkError } from '#shared/nuvikwork-error.ts';

/** Becomes the name of a directory, and part of the commands with which users call the skill. */
export const skillNameSchema = z
  .string()
  .max(64)
  .regex(/^[a-z\d]+(?:-[a-z\d]+)*$/);

const skillContentSchema = z.object({
  version: z.string().min(1).max(128),
  title: z.string().min(1).max(256),
  description: z.string().min(1).max(4096),
  /** In Markdown, for the agent. */
  instructions: z.string().min(1),
});

export interface ParsedSkill {
  readonly skillId: string;
  readonly content: z.infer<typeof skillContentSchema>;
}

const frontmatterSchema = z.looseObject({
  name: skillNameSchema,
  description: z.string().min(1).max(4096),
  version: z.string().min(1).max(128).optional(),
  name_zh: z.string().min(1).max(256).optional(),
  title: z.string().min(1).max(256).optional(),
});

const document = /^\uFEFF?---\r?\n([\s\S]*?)\r?\n---(?:\r?\n([\s\S]*))?$/;

/** Parses the `SKILL.md` of an application's skill. Throws an `INVALID_INPUT` that names the fault. */
export function parseSkillMarkdown(markdown: string, expectedName?: string): ParsedSkill {
  try {
    const [, frontmatter, body = ''] = document.exec(markdown) ?? [];
    if (frontmatter === undefined) throw invalidInput('SKILL.md requires YAML frontmatter');
    const header = frontmatterSchema.parse(parseShortYaml(frontmatter.replaceAll('\r\n', '\n')));
    if (expectedName !== undefined && header.name !== expectedName) {
      throw invalidInput('Skill name must match its managed directory');
    }
    const content = skillContentSchema.parse({
      version: header.version ?? '1',
      title: header.name_zh ?? header.title ?? header.name,
      description: header.description,
      instructions: body.trim(),
    });
    return { skillId: header.name, content };
  } catch (error) {
    if (isNuvikWorkError(error)) throw error;
    throw invalidInput('Invalid SKILL.md', error);
  }
}

function invalidInput(message: string, cause?: unknown): NuvikWorkError {
  return new NuvikWorkError('INVALID_INPUT', message, { cause });
}
