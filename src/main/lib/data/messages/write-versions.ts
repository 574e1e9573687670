const versions = new Map<string, number>();

/**
 * Returns a counter that grows with each change to the conversation's messages. Caches compare it to detect
 * stale entries.
 */
export function getMessageWriteVersion(subChatId: string): number {
  return versions.get(subChatId) ?? 0;
}

export function bumpMessageWriteVersion(subChatId: string): void {
  versions.set(subChatId, getMessageWriteVersion(subChatId) + 1);
}
