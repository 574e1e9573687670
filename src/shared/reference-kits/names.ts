// Everybody loads this module with the message box, so it has no schemas.

export interface ReferenceKitNames {
  name: string;
  nameEn: string | null;
  nameCn: string | null;
  /** The name that the user or the agent chose. */
  nameDisplay: string | null;
}

/** Returns the name to show, in the language of the interface. */
export function referenceKitDisplayName(
  { name, nameEn, nameCn, nameDisplay }: ReferenceKitNames,
  language: string,
): string {
  const isChinese = language.startsWith('zh');
  const names = isChinese ? [nameDisplay, nameCn, nameEn] : [nameDisplay, nameEn, nameCn];
  return names.find((candidate) => candidate?.trim())?.trim() ?? name;
}
