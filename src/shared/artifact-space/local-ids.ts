import type { ConversationFile } from '#shared/files/file-records.ts';

const conversationFileId = /^conversation:([^:]+):(.+)$/s;

/** Returns the resource id of a file that a conversation shows, whether or not the index has it. */
export function toConversationFileId({ subChatId, path }: ConversationFile): string {
  return `conversation:${subChatId}:${path}`;
}

export function parseConversationFileId(resourceId: string): ConversationFile | undefined {
  const [, subChatId, path] = conversationFileId.exec(resourceId) ?? [];
  return subChatId && path ? { subChatId, path } : undefined;
}

/** Returns whether the id of a local file is one that the index has given out. */
export function isDiscoveredArtifact(resourceId: string): boolean {
  return !conversationFileId.test(resourceId);
}
