import { eq } from 'drizzle-orm';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { readChatDirectories } from '#main/lib/data/workspaces/chat-directories.ts';
import { CodedError } from '#shared/errors.ts';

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
    .select({ chatId: subChats.chatId, streamId: subChats.streamId, sessionId: subChats.sessionId })
    .from(subChats)
    .where(eq(subChats.id, subChatId))
    .get();
  const directories = row && readChatDirectories(row.chatId);
  if (!directories) throw new CodedError('SUB_CHAT_NOT_FOUND');
  const { worktreePath, additionalDirectories } = directories;
  return { ...row, cwd: worktreePath, additionalDirectories };
}

export function updateSessionRecord(
  subChatId: string,
  changes: { sessionId?: string | null; streamId?: string | null },
): void {
  assertSubChatIdentityAccess(subChatId);
  const statement = getDatabase().update(subChats).set(changes).where(eq(subChats.id, subChatId));
  runMetadataWrite('subChats', statement);
}
