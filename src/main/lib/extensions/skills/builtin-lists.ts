/** Names the builtin skills that get special treatment, by folder. */
export interface BuiltinSkillLists {
  /** These are never listed, neither to the user nor to agents. */
  hidden: readonly string[];
  /** Agents can use these, but the skill screens do not show them. */
  uiHidden: readonly string[];
  /** Maps a skill to the only operating system that gets it. */
  platformSpecific: Readonly<Record<string, NodeJS.Platform>>;
}

/** Every skill that ships today is visible and works on all platforms. */
export const builtinSkillLists: BuiltinSkillLists = {
  hidden: [],
  uiHidden: [],
  platformSpecific: {},
};
