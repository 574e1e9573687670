import { eq } from 'drizzle-orm';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { shortId } from '#shared/bound-logger.ts';
import { parseJson } from '#shared/json.ts';
import { chats } from '../chats/schema.ts';
import { getDatabase, prepared } from '../db/database.ts';
import { checkChatIdentityAccess, checkSubChatIdentityAccess } from '../ownership.ts';
import { projects } from '../projects/schema.ts';

const log = createCategoryLogger('Chats');

interface ChatDirectories {
  /** The agent's working directory, or null if the chat has only its managed directory. */
  worktreePath: string | null;
  outputDirectory: string | null;
  additionalDirectories: string[];
}

/** Returns undefined if the conversation does not exist. */
export function findChatIdOfSubChat(subChatId: string): string | undefined {
  if (!checkSubChatIdentityAccess(subChatId)) return undefined;
  return prepared<{ chatId: string }>(
    'SELECT chat_id AS chatId FROM sub_chats WHERE id = $subChatId',
  ).get({ subChatId })?.chatId;
}

/** Returns a chat's directories, or undefined if the chat does not exist. */
export function readChatDirectories(chatId: string): ChatDirectories | undefined {
  if (!checkChatIdentityAccess(chatId)) return undefined;
  const { worktreePath, outputDirectory, additionalDirectories, projectId } = chats;
  const row = getDatabase()
    .select({ worktreePath, projectPath: projects.path, outputDirectory, additionalDirectories })
    .from(chats)
    .leftJoin(projects, eq(projects.id, projectId))
    .where(eq(chats.id, chatId))
    .get()!;
  return {
    worktreePath: row.worktreePath ?? row.projectPath,
    outputDirectory: row.outputDirectory,
    additionalDirectories: parseStringArray(chatId, row.additionalDirectories),
  };
}

/** Returns a chat's working directory, or null if it has only its managed directory. */
export function getWorkspaceCwdByChatId(chatId: string): string | null {
  return readChatDirectories(chatId)?.worktreePath ?? null;
}

export function getWorkspaceAdditionalDirectoriesByChatId(chatId: string): string[] {
  return readChatDirectories(chatId)?.additionalDirectories ?? [];
}

/**
 * Reads the list strictly, for callers that write it back: a corrupt list throws instead of being lost. Returns
 * undefined if the chat does not exist.
 */
export function getChatAdditionalDirectories(chatId: string): string[] | undefined {
  if (!checkChatIdentityAccess(chatId)) return undefined;
  const row = prepared<{ directories: string | null }>(
    'SELECT additional_directories AS directories FROM chats WHERE id = $chatId',
  ).get({ chatId });
  if (!row?.directories) return [];
  const list = parseJson(row.directories);
  if (!Array.isArray(list) || list.some((entry) => typeof entry !== 'string')) {
    throw new Error('Invalid saved chat directories');
  }
  return [...new Set(list as string[])];
}

/** Returns the strings in a chat's stored JSON array, and warns about anything else in it. */
export function parseStringArray(chatId: string, storedJson: string | null): string[] {
  if (!storedJson) return [];
  const list = parseJson(storedJson);
  const strings = Array.isArray(list) ? list.filter((entry) => typeof entry === 'string') : [];
  if (!Array.isArray(list) || strings.length < list.length) {
    log.warn('Ignored invalid sidebar additional directories', { chat: shortId(chatId) });
  }
  return strings;
}
