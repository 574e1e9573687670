import type { RuntimeMode } from '#shared/profile/runtime-modes.ts';

export type SkillPolicyMode = Pick<RuntimeMode, 'sessionNamespace' | 'agentCustomization'> &
  Partial<Pick<RuntimeMode, 'id'>>;

/** These builtin skills are about tools that only the modes have that list them. */
const skillsOfListingModes = ['reference-kit-creator'];

/** Returns the builtin skills that the mode excludes. A mode that lists its skills gets no others. */
export function resolveModeBuiltinSkillPolicy(
  modes: readonly SkillPolicyMode[],
  sessionNamespace: string,
  folderNamesBySource: Readonly<Record<string, readonly string[]>>,
): { excludedSkillFolderNames: string[] } {
  const folderNames = Object.values(folderNamesBySource).flat();
  const mode = modes.find((known) => known.sessionNamespace === sessionNamespace);
  const wanted = mode?.agentCustomization?.builtinSkills;
  const isExcluded = (name: string): boolean =>
    wanted ? !wanted.includes(name) : skillsOfListingModes.includes(name);
  return { excludedSkillFolderNames: folderNames.filter(isExcluded) };
}
