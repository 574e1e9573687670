import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { resolveInside } from '#platform/system/path-inside.ts';
import { artifactSpaceSessionId } from '#shared/artifact-space/records.ts';
import { errorCode } from '#shared/errors.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { getChatRow } from './read-chats.ts';
import { prepared } from '../db/database.ts';
import { partsSql } from '../messages/message-content.ts';
import {
  accessDenied,
  authorizeExistingPath,
  isSensitivePath,
  resolveWorkspaceMemberPath,
} from '../workspaces/authorize-path.ts';
import { findChatIdOfSubChat, getWorkspaceCwdByChatId } from '../workspaces/chat-directories.ts';
import { type ChatWorkspaces, chatWorkspaces } from '../workspaces/chat-workspaces.ts';
import { normalizeRecord } from './file-context.ts';

/**
 * Returns the real path of a file that belongs to the conversation: one in its directories or uploads, an
 * attachment, an artifact, or a file that the agent has read. Throws `FILE_ACCESS_DENIED` for any other file.
 */
export async function authorizeConversationFile(
  { subChatId, path: file }: ConversationFile,
  workspaceRoot: string,
): Promise<string> {
  // The artifact space has no conversation, and shows only its cached copies of cloud files.
  if (subChatId === artifactSpaceSessionId) {
    return authorizeExistingPath(file, [path.join(workspaceRoot, '.remote-files')]);
  }
  const chatId = findChatIdOfSubChat(subChatId);
  if (!chatId) throw accessDenied('Conversation file context was not found');
  const ownDirectory = await resolveOwnDirectory(workspaceRoot, chatId);
  const readContext = () => normalizeRecord(readFileRecord(chatId, ownDirectory), workspaceRoot);
  const named = path.isAbsolute(file) ? file : resolveMember(readContext().worktreePath, file);
  const findInFolders = async (wanted: string) =>
    authorizeExistingPath(wanted, readContext().allowedRoots.concat(ownDirectory ?? []));
  // Searching all messages takes long in a long conversation, so the folders come first.
  const target = await findInFolders(named).catch(async (error: unknown) => {
    if (errorCode(error) !== 'FILE_ACCESS_DENIED') throw error;
    const isNamed =
      isNamedBy('user', subChatId, named) ||
      // The agent could have replaced a link in one of its folders since.
      (isNamedBy('assistant', subChatId, named) &&
        !(await Promise.any(listParents(named).map(findInFolders)).catch(() => false)));
    if (!isNamed) throw error;
    return realpath(named);
  });
  // The real path is checked too, because a link with a harmless name may point to a sensitive file.
  if (isSensitivePath(target)) throw accessDenied('Local file path is sensitive');
  return target;
}

/** Deletes an upload that has left the draft, unless a sent or queued message of the task names it. */
export async function removeUnusedUpload(
  chatId: string,
  file: string,
  workspaces: Pick<ChatWorkspaces, 'removeUpload'> = chatWorkspaces,
): Promise<void> {
  const user = prepared(
    `WITH conversations AS (SELECT id FROM sub_chats WHERE chat_id = $chatId)
     SELECT 1 FROM agent_turn_inputs WHERE sub_chat_id IN conversations AND instr(content, $quoted) > 0
     UNION ALL
     SELECT 1 FROM messages WHERE sub_chat_id IN conversations AND instr(${partsSql}, $quoted) > 0
     LIMIT 1`,
  ).get({ chatId, quoted: JSON.stringify(file) });
  if (user === undefined) await workspaces.removeUpload(chatId, file);
}

/** A chat that was given no working directory works in its managed one. */
function readFileRecord(chatId: string, ownDirectory: string | null) {
  const chat = getChatRow(chatId);
  const worktreePath = getWorkspaceCwdByChatId(chatId) ?? ownDirectory;
  return chat && { ...chat, chatId, worktreePath };
}

/** Returns the chat's managed directory, or null if it is missing or was replaced by a link. */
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
  if (!resolved.ok) throw accessDenied(`Invalid workspace path: ${resolved.kind}`);
  return resolved.path;
}

function listParents(file: string): string[] {
  const parent = path.dirname(file);
  return parent === file ? [] : [parent, ...listParents(parent)];
}

function isNamedBy(role: 'user' | 'assistant', subChatId: string, file: string): boolean {
  const quoted = JSON.stringify(file);
  return (
    prepared(
      `SELECT 1 FROM messages, json_each(${partsSql}) AS part
       WHERE sub_chat_id = $subChatId AND role = $role AND instr(${partsSql}, $quoted) > 0 AND $file =
         CASE role WHEN 'user' THEN part.value ->> '$.data.filePath'
                   WHEN 'assistant' THEN
                     CASE part.value ->> '$.type'
                       WHEN 'artifact' THEN part.value ->> '$.path'
                       -- The agent may show what it has been allowed to read.
                       WHEN 'tool-Read' THEN
                         iif(part.value ->> '$.state' = 'output-available', part.value ->> '$.input.file_path', NULL)
                     END
         END
       LIMIT 1`,
    ).get({ subChatId, role, quoted, file }) !== undefined
  );
}
