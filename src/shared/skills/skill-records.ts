import * as z from 'zod';

const maxNameLength = 128;

/**
 * Returns whether the name is a direct child of a skills root on every platform. Rejects names that escape the
 * root, refer to the root itself, or are altered by a file system.
 */
export function validateFolderName(name: string): boolean {
  if (name === '' || name.length > maxNameLength) return false;
  return !name.includes('..') && !/[/\\:\p{Cc}]|^\.+$|[. ]$/u.test(name);
}

export const skillFolderSchema = z.object({
  folderName: z.string().refine(validateFolderName, 'Invalid skill folder name'),
});

export const skillDisabledSchema = skillFolderSchema.extend({
  disabled: z.boolean(),
  source: z.optional(z.enum(['builtin', 'user'])),
});

/** Holds the fields of a skill's frontmatter. */
export interface SkillHeader {
  /** The agent loads the skill by this name. */
  name: string;
  nameZh?: string;
  nameEn?: string;
  /** Says what the skill does and when to use it. */
  description: string;
  descriptionZh?: string;
  descriptionEn?: string;
  version?: string;
  disabled: boolean;
  /** True if the user may invoke the skill as a command. */
  userInvocable: boolean;
  argumentHint?: string;
  argumentHintZh?: string;
  argumentHintEn?: string;
  installSource?: string;
  installMethod?: string;
  skillId?: string;
  shareId?: string;
}

export interface InstalledSkill extends SkillHeader {
  folderName: string;
  /** Holds the absolute path of the skill's folder. */
  path: string;
  marketSkillId?: string;
  source: 'builtin' | 'user';
}

export interface BuiltinSkill extends SkillHeader {
  folderName: string;
  source: 'builtin';
  /** True if a copy is installed. The copy may still be disabled. */
  enabled: boolean;
}

/** The id of the generic example that a skill without examples gets. */
export const FALLBACK_EXAMPLE_ID = 'hardcoded-fallback';

/** Describes an example prompt for trying a skill. */
export interface SkillExample {
  id: string;
  title: string;
  description: string;
  prompt: string;
}

export interface SkillDetail extends SkillHeader {
  folderName: string;
  source: 'builtin' | 'user';
  /** Holds the instructions for the agent. */
  markdown: string;
  examples: SkillExample[];
}
