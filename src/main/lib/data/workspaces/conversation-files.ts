import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { resolveInside } from '#platform/system/path-inside.ts';
import { errorCode } from '#shared/errors.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { prepared } from '../db/database.ts';
import {
  accessDenied,
  authorizeExistingPath,
  isSensitivePath,
  resolveWorkspaceMemberPath,
} from './authorize-path.ts';
import { findChatIdOfSubChat, readChatDirectories } from './chat-directories.ts';

/**
 * The real path of a file that belongs to the conversation: one in its directories or among its uploads, one
 * that the user attached, or one that it shows as its product. Fails with "FILE_ACCESS_DENIED" for any other.
 */
export async function authorizeConversationFile(
  { subChatId, path: file }: ConversationFile,
  workspaceRoot: string,
): Promise<string> {
  const chatId = findChatIdOfSubChat(subChatId);
  if (!chatId) throw accessDenied('Conversation file context was not found');
  const { worktreePath, outputDirectory, additionalDirectories } = readChatDirectories(chatId)!;
  const ownDirectory = await resolveOwnDirectory(workspaceRoot, chatId);
  const roots = [worktreePath, outputDirectory, ...additionalDirectories, ownDirectory].filter(
    (root) => root !== null,
  );
  const named = path.isAbsolute(file) ? file : resolveMember(roots[0] ?? '', file);
  const target = isNamedInConversation(subChatId, named)
    ? await realpath(named)
    : await authorizeExistingPath(named, roots);
  // Asked again of the real path: a link with a harmless name may have led there.
  if (isSensitivePath(target)) throw accessDenied('sensitive');
  return target;
}

/** Null when the chat has none, and when somebody has put a link in its place. */
async function resolveOwnDirectory(workspaceRoot: string, chatId: string): Promise<string | null> {
  try {
    return await resolveInside(workspaceRoot, chatId);
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'PATH_OUTSIDE_ROOT') return null;
    throw error;
  }
}

function resolveMember(root: string, member: string): string {
  const resolved = resolveWorkspaceMemberPath(root, member);
  if (!resolved.ok) throw accessDenied(resolved.kind);
  return resolved.path;
}

function isNamedInConversation(subChatId: string, file: string): boolean {
  const quoted = JSON.stringify(file);
  return (
    prepared(
      `SELECT 1 FROM messages, json_each(parts) AS part
       WHERE sub_chat_id = $subChatId AND instr(parts, $quoted) > 0 AND $file =
         CASE role WHEN 'user' THEN part.value ->> '$.data.filePath'
                   WHEN 'assistant' THEN iif(part.value ->> '$.type' = 'artifact', part.value ->> '$.path', NULL)
         END
       LIMIT 1`,
    ).get({ subChatId, quoted, file }) !== undefined
  );
}
