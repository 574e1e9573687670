import { eq } from 'drizzle-orm';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { projects } from '#main/lib/data/projects/schema.ts';
import { CodedError } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

export interface SessionRecord {
  chatId: string;
  /** The answer that is being written. Found after a start, it was cut off. */
  streamId: string | null;
  /** The engine's session, which has the history; null before the first turn. */
  sessionId: string | null;
  /** Null for a task that has no directory of the user's. */
  cwd: string | null;
  additionalDirectories: string[];
}

/** What a turn needs to know of its conversation. */
export function readSessionRecord(subChatId: string): SessionRecord {
  assertSubChatIdentityAccess(subChatId);
  const row = getDatabase()
    .select({
      chatId: subChats.chatId,
      streamId: subChats.streamId,
      sessionId: subChats.sessionId,
      worktreePath: chats.worktreePath,
      projectPath: projects.path,
      additionalDirectories: chats.additionalDirectories,
    })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .leftJoin(projects, eq(projects.id, chats.projectId))
    .where(eq(subChats.id, subChatId))
    .get();
  if (!row) throw new CodedError('SUB_CHAT_NOT_FOUND');
  const directories = parseJson(row.additionalDirectories ?? '[]');
  return {
    chatId: row.chatId,
    streamId: row.streamId,
    sessionId: row.sessionId,
    cwd: row.worktreePath ?? row.projectPath,
    additionalDirectories: Array.isArray(directories)
      ? directories.filter((directory) => typeof directory === 'string')
      : [],
  };
}

export function updateSessionRecord(
  subChatId: string,
  changes: { sessionId?: string; streamId?: string | null },
): void {
  assertSubChatIdentityAccess(subChatId);
  const statement = getDatabase().update(subChats).set(changes).where(eq(subChats.id, subChatId));
  runMetadataWrite('subChats', statement);
}
