/** Names the builtin skills that get special treatment, by folder. */
export interface BuiltinSkillLists {
  /** These are never listed, neither to the user nor to agents. */
  hidden: readonly string[];
  /** Agents can use these, but the skill screens do not show them. */
  uiHidden: readonly string[];
  /** Maps a skill to the only operating system that gets it. */
  platformSpecific: Readonly<Record<string, NodeJS.Platform>>;
  /** The skills for generating media. A product offers either those of its organisation or the standard ones. */
  mediaGeneration: { standard: readonly string[]; enterprise: readonly string[] };
  /** Skills that ship under a new folder name. Installed copies under the old one are retired. */
  renamed: readonly { legacyFolder: string; replacementFolder: string }[];
  /** Skills that no longer ship. Installed copies are retired. */
  removed: readonly string[];
}

/** Every skill that ships today is visible and works on all platforms, and none has been retired. */
export const builtinSkillLists: BuiltinSkillLists = {
  hidden: [],
  uiHidden: [],
  platformSpecific: {},
  mediaGeneration: { standard: [], enterprise: [] },
  renamed: [],
  removed: [],
};
