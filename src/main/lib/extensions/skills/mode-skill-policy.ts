import type { RuntimeMode } from '#shared/profile/runtime-modes.ts';

type Mode = Pick<RuntimeMode, 'sessionNamespace' | 'agentCustomization'>;

/**
 * The skills of the application that conversations of that mode do not get: a mode that names its skills wants
 * no others.
 */
export function resolveModeBuiltinSkillPolicy(
  modes: readonly Mode[],
  sessionNamespace: string,
  folderNames: readonly string[],
): { excludedSkillFolderNames: string[] } {
  const mode = modes.find((known) => known.sessionNamespace === sessionNamespace);
  const wanted = mode?.agentCustomization?.builtinSkills;
  return {
    excludedSkillFolderNames: wanted ? folderNames.filter((name) => !wanted.includes(name)) : [],
  };
}
