/** The built-in skills for documents. Their scripts need only Node.js, so every agent has them, also in the background. */
export const officeSkills = ['docx', 'xlsx', 'pptx', 'pdf'] as const;

/** Returns the arguments of an office script's command with the document first, also if "--overwrite" stood before it. */
export function putDocumentFirst([first, ...others]: string[]): string[] {
  if (first === undefined) return [];
  return first === '--overwrite' ? [...others, first] : [first, ...others];
}

/** Returns whether a mention, such as "@[skill:xlsx]", names one of them. */
export function isOfficeSkillMention(token: string): boolean {
  return officeSkills.some((name) => token.startsWith(`@[skill:${name}]`));
}
