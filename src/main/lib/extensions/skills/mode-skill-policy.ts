import type { RuntimeMode } from '#shared/profile/runtime-modes.ts';

export type SkillPolicyMode = Pick<RuntimeMode, 'sessionNamespace' | 'agentCustomization'> &
  Partial<Pick<RuntimeMode, 'id'>>;

/** Returns the builtin skills that the mode excludes. A mode that lists its skills gets no others. */
export function resolveModeBuiltinSkillPolicy(
  modes: readonly SkillPolicyMode[],
  sessionNamespace: string,
  folderNamesBySource: Readonly<Record<string, readonly string[]>>,
): { excludedSkillFolderNames: string[] } {
  const folderNames = Object.values(folderNamesBySource).flat();
  const mode = modes.find((known) => known.sessionNamespace === sessionNamespace);
  const wanted = mode?.agentCustomization?.builtinSkills;
  return {
    excludedSkillFolderNames: wanted ? folderNames.filter((name) => !wanted.includes(name)) : [],
  };
}
