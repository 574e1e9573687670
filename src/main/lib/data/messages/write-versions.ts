const versions = new Map<string, number>();

/** Grows with each change of a conversation's messages: whoever keeps something made of them can tell it is old. */
export function getMessageWriteVersion(subChatId: string): number {
  return versions.get(subChatId) ?? 0;
}

export function bumpMessageWriteVersion(subChatId: string): void {
  versions.set(subChatId, getMessageWriteVersion(subChatId) + 1);
}
