import {
  findMentionTokens,
  type MentionToken,
  parseSkillMentionReference,
  serializeSkillMentionReference,
} from '#shared/messages/mention-tokens.ts';
import { type AllowedSkills, isSkillAllowed } from './skill-references.ts';

const appSkill = 'nk-app';
const legacyAppSkills = ['nk-pages', 'ruzidedid-app'];

interface AliasOptions {
  /** The user's own skills, which keep their names even if a legacy skill had the same one. */
  protectedNames: readonly string[];
  runtimeName?: string;
  availableNames: readonly string[];
  selectedSkills: AllowedSkills;
  builtinRuntimeName?: string;
  /** The built-in skills that this product leaves out. */
  excludedBuiltinIds: readonly string[];
}

export function isAppSkillName(name: string): boolean {
  return name === appSkill || legacyAppSkills.includes(name);
}

/** Returns a function that maps the names of the application skill, past and present, to its runtime name. */
export function createAppSkillAliasResolver({
  protectedNames,
  runtimeName = appSkill,
  availableNames,
  selectedSkills,
  builtinRuntimeName,
  excludedBuiltinIds,
}: AliasOptions): (name: string) => string {
  const isActive =
    availableNames.includes(appSkill) &&
    !excludedBuiltinIds.includes(appSkill) &&
    isSkillAllowed(selectedSkills, runtimeName);
  const legacy = builtinRuntimeName === runtimeName ? legacyAppSkills : [];
  const aliases = [appSkill, ...legacy.filter((name) => !protectedNames.includes(name))];
  return (name) => (isActive && aliases.includes(name) ? runtimeName : name);
}

/**
 * Rewrites skill mentions to their runtime names, and returns hints that explain each renaming to the model.
 * `extraNames` are further names of the built-in pages skill.
 */
export function resolveAppSkillMentionText(
  text: string,
  resolveAlias: ((name: string) => string) | undefined,
  keepBuiltinPages: boolean,
  extraNames: readonly string[] = [],
): { text: string; context: string } {
  const hints = new Set<string>();
  const rewrite = ({ body, start, end }: MentionToken): string => {
    const { runtimeName: name, pluginSkillId } = parseSkillMentionReference(body);
    if (pluginSkillId) return text.slice(start, end);
    if (!keepBuiltinPages && (isBuiltinPagesReference(name) || extraNames.includes(name)))
      return '';
    if (!resolveAlias) return text.slice(start, end);
    const runtimeName = resolveAlias(name);
    if (runtimeName !== name) hints.add(appSkillSelectionHint(name, runtimeName));
    return `@[skill:${serializeSkillMentionReference({ runtimeName })}]`;
  };
  let result = '';
  let position = 0;
  for (const token of findMentionTokens(text)) {
    if (token.kind !== 'skill') continue;
    result += text.slice(position, token.start) + rewrite(token);
    position = token.end;
  }
  return { text: result + text.slice(position), context: [...hints].join('\n') };
}

function isBuiltinPagesReference(name: string): boolean {
  return name === 'builtin:nk-pages';
}

function appSkillSelectionHint(selected: string, runtimeName: string): string {
  return `The user selected the skill "${selected}". Load it as "${runtimeName}".`;
}
