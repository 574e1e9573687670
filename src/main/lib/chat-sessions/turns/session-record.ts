import { eq } from 'drizzle-orm';
import * as z from 'zod';
import {
  defineSubChatField,
  updateSubChatFields,
} from '#main/lib/data/chats/core/define-chat-field.ts';
import type { SubChatRow } from '#main/lib/data/chats/read-chats.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { readChatDirectories } from '#main/lib/data/workspaces/chat-directories.ts';
import { CodedError } from '#shared/errors.ts';

export interface SessionRecord {
  chatId: string;
  /** The id of the answer that is streaming. If it is set at start-up, that answer was cut off. */
  streamId: string | null;
  /** The engine session that holds the transcript. It is null before the first turn. */
  sessionId: string | null;
  /** The directory that the user chose for the task, or null. */
  cwd: string | null;
  additionalDirectories: string[];
}

/** The engine sessions that the conversation has had before. */
const formerSessionIds = defineSubChatField({
  name: 'formerSessionIds',
  schema: z.array(z.string()),
  sync: false,
});

/** Reads the conversation's session and directories. Throws `SUB_CHAT_NOT_FOUND` if it does not exist. */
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
  writeTransaction(() => {
    if (changes.sessionId !== undefined) rememberFormerSession(subChatId, changes.sessionId);
    const statement = getDatabase().update(subChats).set(changes).where(eq(subChats.id, subChatId));
    runMetadataWrite(getDatabase(), 'subChats', statement);
  });
}

/** Returns all engine sessions that the conversation has had. Each may have left a transcript. */
export function listEngineSessionIds(subChat: Pick<SubChatRow, 'sessionId' | 'ext'>): string[] {
  const former = formerSessionIds.read(subChat) ?? [];
  return subChat.sessionId === null ? former : [...former, subChat.sessionId];
}

function rememberFormerSession(subChatId: string, next: string | null): void {
  const { sessionId } = readSessionRecord(subChatId);
  if (sessionId === null || sessionId === next) return;
  updateSubChatFields(subChatId, (fields) => {
    const former = fields.get(formerSessionIds) ?? [];
    fields.set(formerSessionIds, [...new Set([...former, sessionId])]);
  });
}
