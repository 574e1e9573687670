import { lstatSync } from 'node:fs';
import path from 'node:path';
import { getChatRow } from './read-chats.ts';
import { accessDenied } from '../workspaces/authorize-path.ts';
import {
  findChatIdOfSubChat,
  getWorkspaceAdditionalDirectoriesByChatId,
  getWorkspaceCwdByChatId,
  parseStringArray,
} from '../workspaces/chat-directories.ts';
import { uploadsDirectoryOf } from '../workspaces/managed-uploads.ts';
import { normalizeWorkspaceFileRoots } from '../workspaces/prepare-directories.ts';

interface ConversationFileRecord {
  chatId: string;
  worktreePath?: string | null;
  outputDirectory?: string | null;
  /** A JSON array of paths. */
  additionalDirectories: string | null;
  legacyMediaResultDirectory?: string | null;
}

/** Returns the directories of a conversation. `allowedRoots` is meant for `authorizeExistingPath`. */
export function normalizeRecord(record: ConversationFileRecord | undefined, workspaceRoot: string) {
  if (!record) throw accessDenied('Conversation file context was not found');
  const { chatId, outputDirectory, legacyMediaResultDirectory } = record;
  const worktreePath = record.worktreePath || getWorkspaceCwdByChatId(chatId);
  if (!worktreePath) {
    throw accessDenied('Conversation file context has no available task directories');
  }
  const additionalDirectories = parseStringArray(chatId, record.additionalDirectories);
  const roots = normalizeWorkspaceFileRoots({
    worktreePath,
    outputDirectory,
    additionalDirectories,
  });
  const uploads = uploadsDirectoryOf(workspaceRoot, chatId);
  // Roots are followed through links, so an agent could otherwise point this one at any directory.
  const isLinked = [path.dirname(uploads), uploads].some(isSymbolicLink);
  return {
    chatId,
    ...roots,
    allowedRoots: [...new Set([...roots.allowedRoots, ...(isLinked ? [] : [uploads])])],
    ...(legacyMediaResultDirectory && { legacyMediaResultDirectory }),
  };
}

/** Returns the folders that a conversation's task works in, or undefined for an unknown conversation. */
export function resolveChatFileContextBySubChatId(subChatId: string) {
  const chatId = findChatIdOfSubChat(subChatId);
  const chat = chatId ? getChatRow(chatId) : undefined;
  if (!chatId || !chat) return undefined;
  return {
    chatId,
    worktreePath: getWorkspaceCwdByChatId(chatId),
    outputDirectory: chat.outputDirectory,
    additionalDirectories: getWorkspaceAdditionalDirectoriesByChatId(chatId),
  };
}

function isSymbolicLink(file: string): boolean {
  return lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;
}
