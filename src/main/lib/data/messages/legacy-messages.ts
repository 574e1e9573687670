import { setImmediate } from 'node:timers/promises';
import { eq } from 'drizzle-orm';
import { createCategoryLogger } from '#main/lib/observability/logger.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { subChats } from '../chats/schema.ts';
import { getDatabase, prepared, writeTransaction } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { type NewMessage, rewriteMessages } from './message-writes.ts';
import { messageColumns, type MessageRow, rowToMessage } from './stored-message.ts';

const log = createCategoryLogger('LegacyMessages');

/**
 * Older versions kept a conversation as one text in its sub-chat. This gives its messages rows of their own,
 * one conversation at a time, so that it can run beside everything else.
 */
export async function backfillMessagesFromSubChats(): Promise<void> {
  let migratedSubChats = 0;
  let after = '';
  for (;;) {
    const next = prepared<{ id: string }>(
      `SELECT id FROM sub_chats WHERE id > $after AND messages NOT IN ('', '[]') ORDER BY id LIMIT 1`,
    ).get({ after });
    if (!next) break;
    after = next.id;
    try {
      if (migrateSubChat(next.id)) migratedSubChats += 1;
    } catch (error) {
      log.error('A legacy conversation could not be moved', { subChatId: next.id, error });
    }
    await setImmediate();
  }
  if (migratedSubChats > 0) log.info('Legacy messages backfill completed', { migratedSubChats });
}

function migrateSubChat(subChatId: string): boolean {
  return writeTransaction(() => {
    const isIt = eq(subChats.id, subChatId);
    const subChat = getDatabase().select().from(subChats).where(isIt).get();
    const elements = parseJson(subChat?.messages ?? '[]');
    if (!subChat || !Array.isArray(elements)) {
      log.warn('Legacy messages cannot be read', { subChatId });
      return false;
    }
    if (elements.length === 0) return false;
    const legacy = uniqueMessages(
      elements.filter(isRecord).map((element, index) => toMessage(element, index, subChat)),
    );
    const existing = prepared<MessageRow>(
      `SELECT ${messageColumns} FROM messages WHERE sub_chat_id = $subChatId ORDER BY sequence`,
    )
      .all({ subChatId })
      .map(rowToMessage);
    rewriteMessages({ chatId: subChat.chatId, subChatId }, mergeMessages(legacy, existing));
    // Kept, the old text would bring back what the user deletes from now on.
    runMetadataWrite(
      'subChats',
      getDatabase().update(subChats).set({ messages: '[]' }).where(isIt),
    );
    return true;
  });
}

function toMessage(
  element: Record<string, unknown>,
  index: number,
  subChat: typeof subChats.$inferSelect,
): NewMessage {
  const { id, role, parts, content, metadata, createdAt } = element;
  const date = new Date(createdAt as string | number);
  return {
    id: typeof id === 'string' && id.trim() ? id : `legacy-${subChat.id}-${index}`,
    role: role === 'user' || role === 'system' ? role : 'assistant',
    parts: Array.isArray(parts)
      ? (parts.filter(isRecord) as MessagePart[])
      : [{ type: 'text', text: typeof content === 'string' ? content : '' }],
    metadata: isRecord(metadata) ? metadata : {},
    createdAt: Number.isNaN(date.getTime()) ? subChat.createdAt : date,
  };
}

/** Old ids could repeat. The same message counts once; another one gets an id of its own. */
function uniqueMessages(messages: readonly NewMessage[]): NewMessage[] {
  const unique = new Map<string, NewMessage>();
  for (const message of messages) {
    let { id } = message;
    for (let copy = 2; unique.has(id) && !isSameContent(unique.get(id)!, message); copy += 1) {
      id = `${message.id}-${copy}`;
    }
    if (!unique.has(id)) unique.set(id, { ...message, id });
  }
  return [...unique.values()];
}

/**
 * Messages that came later stay after the old ones. An answer that was also read from the engine's transcript
 * is there twice, under two ids; it counts once if not a word differs.
 */
function mergeMessages(
  legacy: readonly NewMessage[],
  existing: readonly NewMessage[],
): NewMessage[] {
  const stored = new Map(existing.map((message) => [message.id, message]));
  const old = new Map(legacy.map((message) => [message.id, message]));
  const answers = new Set(
    legacy.filter(({ role }) => role === 'assistant').map(({ parts }) => getUserMessageText(parts)),
  );
  const isCopy = ({ parts, metadata }: NewMessage): boolean => {
    const text = getUserMessageText(parts);
    return metadata?.source === 'sdk-transcript' && text !== '' && answers.has(text);
  };
  return [
    ...legacy.map((message) => stored.get(message.id) ?? message),
    ...existing.filter((message) => !old.has(message.id) && !isCopy(message)),
  ];
}

function isSameContent(a: NewMessage, b: NewMessage): boolean {
  return a.role === b.role && JSON.stringify(a.parts) === JSON.stringify(b.parts);
}
