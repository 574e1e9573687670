import { and, isNull, sql } from 'drizzle-orm';
import { getDatabase, prepared } from '../db/database.ts';
import { assertSubChatIdentityAccess, chatIdentityCondition } from '../ownership.ts';
import { chats } from './schema.ts';

interface Conversation {
  chatId: string;
  subChatId: string;
}

/** Gives a conversation the messages of another one up to a place, within the transaction that makes it. */
export function copyMessages(source: Conversation, copy: Conversation, lastSequence: number): void {
  assertSubChatIdentityAccess(source.subChatId, source.chatId);
  // The copy has its own uploads, so that it outlives the original. A message names them by path or address.
  prepared(
    `INSERT INTO messages (id, message_id, chat_id, sub_chat_id, sequence, role, created_at, updated_at,
       metadata, searchable_text, parts)
     SELECT lower(hex(randomblob(16))), message_id, $chatId, $subChatId, sequence, role, created_at,
       updated_at, metadata, searchable_text,
       replace(replace(parts, $sourceChatId || '/uploads', $chatId || '/uploads'),
         $sourceChatId || '\\\\uploads', $chatId || '\\\\uploads')
     FROM messages WHERE sub_chat_id = $sourceSubChatId AND sequence <= $lastSequence`,
  ).run({
    ...copy,
    sourceChatId: source.chatId,
    sourceSubChatId: source.subChatId,
    lastSequence,
  });
}

/** "Report" and "Report 2" are followed by "Report 3". */
export function getForkedChatName(
  sourceName: string | null,
  projectId: string | null,
): string | null {
  if (!sourceName) return null;
  const names = getDatabase()
    .select({ name: chats.name })
    .from(chats)
    .where(
      and(
        chatIdentityCondition(),
        isNull(chats.deletedAt),
        sql`${chats.projectId} IS ${projectId}`,
      ),
    )
    .all()
    .map(({ name }) => name ?? '');
  const stem = sourceName.replace(/ (?:\d+|\(\d+\))$/, '');
  const base = names.includes(stem) ? stem : sourceName;
  const numbers = names
    .filter((name) => name.startsWith(`${base} `))
    .map((name) => /^(?:(\d+)|\((\d+)\))$/.exec(name.slice(base.length + 1)))
    .map((found) => Number(found?.[1] ?? found?.[2] ?? 1));
  return `${base} ${Math.max(1, ...numbers) + 1}`;
}
