import { eq } from 'drizzle-orm';
import { parseJson } from '#shared/json.ts';
import { chats } from '../chats/schema.ts';
import { getDatabase, prepared } from '../db/database.ts';
import { checkChatIdentityAccess, checkSubChatIdentityAccess } from '../ownership.ts';
import { projects } from '../projects/schema.ts';

interface ChatDirectories {
  /** Where the agent works; null for a chat that has only its own directory. */
  worktreePath: string | null;
  outputDirectory: string | null;
  additionalDirectories: string[];
}

/** Undefined when there is no such conversation. */
export function findChatIdOfSubChat(subChatId: string): string | undefined {
  if (!checkSubChatIdentityAccess(subChatId)) return undefined;
  return prepared<{ chatId: string }>(
    'SELECT chat_id AS chatId FROM sub_chats WHERE id = $subChatId',
  ).get({ subChatId })?.chatId;
}

/** The directories that a chat was given, or undefined when there is no such chat. */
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
    additionalDirectories: parseDirectoryList(row.additionalDirectories),
  };
}

/** Where a chat works; null when that is nowhere but in its own directory. */
export function getWorkspaceCwdByChatId(chatId: string): string | null {
  return readChatDirectories(chatId)?.worktreePath ?? null;
}

export function getWorkspaceAdditionalDirectoriesByChatId(chatId: string): string[] {
  return readChatDirectories(chatId)?.additionalDirectories ?? [];
}

/**
 * For whoever writes the list again: a damaged one fails instead of being lost. Undefined when there is no such
 * chat.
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

function parseDirectoryList(text: string | null): string[] {
  const list = parseJson(text ?? '');
  return Array.isArray(list) ? list.filter((entry) => typeof entry === 'string') : [];
}
