import * as z from 'zod';

const maxNameLength = 128;

/**
 * The name of one folder directly below a folder of skills, on any platform: nothing that leads elsewhere,
 * names the folder of skills itself, or is changed by a file system.
 */
export function isValidSkillFolderName(name: string): boolean {
  if (name === '' || name.length > maxNameLength) return false;
  return !name.includes('..') && !/[/\\:\p{Cc}]|^\.+$|[. ]$/u.test(name);
}

export const skillFolderSchema = z.object({
  folderName: z.string().refine(isValidSkillFolderName, 'Invalid skill folder name'),
});

export const skillDisabledSchema = skillFolderSchema.extend({ disabled: z.boolean() });

/** What a skill says of itself at the top of its document. */
export interface SkillHeader {
  /** By which the agent loads it. */
  name: string;
  nameZh?: string;
  nameEn?: string;
  /** What it does and when to use it. */
  description: string;
  descriptionZh?: string;
  descriptionEn?: string;
  version?: string;
  disabled: boolean;
  /** Whether people may call it as a command. */
  userInvocable: boolean;
  argumentHint?: string;
  argumentHintZh?: string;
  argumentHintEn?: string;
  installSource?: string;
  installMethod?: string;
  marketSkillId?: string;
  shareId?: string;
}

export interface InstalledSkill extends SkillHeader {
  folderName: string;
  /** Of the folder. */
  path: string;
  source: 'builtin' | 'user';
}

export interface BuiltinSkill extends SkillHeader {
  folderName: string;
  source: 'builtin';
  /** Switched on, and so installed; the copy may still be disabled. */
  enabled: boolean;
}

/** Something to start with when a person tries the skill. */
export interface SkillExample {
  id: string;
  title: string;
  description: string;
  prompt: string;
}

export interface SkillDetail extends SkillHeader {
  folderName: string;
  source: 'builtin' | 'user';
  /** The instructions for the agent. */
  markdown: string;
  examples: SkillExample[];
}
