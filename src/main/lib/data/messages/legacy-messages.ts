import { setImmediate } from 'node:timers/promises';
import { eq } from 'drizzle-orm';
import { createCategoryLogger } from '#main/lib/observability/logger.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { subChats } from '../chats/schema.ts';
import { getDatabase, isDatabaseOpen, prepared, writeTransaction } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { checkSubChatIdentityAccess } from '../ownership.ts';
import { type NewMessage, rewriteMessages } from './message-writes.ts';
import {
  messageColumns,
  type MessageRow,
  rowToMessage,
  sdkTranscriptSource,
} from './stored-message.ts';

const log = createCategoryLogger('LegacyMessages');

type LegacySubChat = typeof subChats.$inferSelect;

/**
 * Older versions kept a conversation as one text in its sub-chat. This gives its messages rows of their own,
 * one conversation at a time, so that it can run beside everything else. The last used come first.
 */
export async function backfillMessagesFromSubChats(): Promise<void> {
  const waiting = prepared<{ id: string }>(
    `SELECT id FROM sub_chats WHERE messages NOT IN ('', '[]') ORDER BY updated_at DESC`,
  ).all({});
  let migratedSubChats = 0;
  for (const { id: subChatId } of waiting) {
    await setImmediate();
    // The application may have ended meanwhile.
    if (!isDatabaseOpen()) return;
    try {
      if (migrateOneSubChat(subChatId)) migratedSubChats += 1;
    } catch (error) {
      log.error('A legacy conversation could not be moved', { subChatId, error });
    }
  }
  if (migratedSubChats > 0) log.info('Legacy messages backfill completed', { migratedSubChats });
}

/** For whoever needs an old conversation before its turn has come. Answers whether its messages changed. */
export function migrateSubChatOnDemand(subChatId: string): boolean {
  if (!checkSubChatIdentityAccess(subChatId)) return false;
  const isLegacy = prepared(
    `SELECT 1 FROM sub_chats WHERE id = $subChatId AND messages NOT IN ('', '[]')`,
  ).get({ subChatId });
  return isLegacy !== undefined && migrateOneSubChat(subChatId);
}

function migrateOneSubChat(subChatId: string): boolean {
  return writeTransaction(() => {
    const isIt = eq(subChats.id, subChatId);
    const subChat = getDatabase().select().from(subChats).where(isIt).get();
    const legacy = subChat ? parseLegacyMessages(subChat) : [];
    if (!subChat || legacy.length === 0) return false;
    const existing = prepared<MessageRow>(
      `SELECT ${messageColumns} FROM messages WHERE sub_chat_id = $subChatId ORDER BY sequence`,
    )
      .all({ subChatId })
      .map(rowToMessage);
    rewriteMessages(
      { chatId: subChat.chatId, subChatId },
      mergeLegacyAndExistingMessages(legacy, existing),
    );
    // Kept, the old text would bring back what the user deletes from now on.
    runMetadataWrite(
      'subChats',
      getDatabase().update(subChats).set({ messages: '[]' }).where(isIt),
    );
    return true;
  });
}

function parseLegacyMessages(subChat: LegacySubChat): NewMessage[] {
  const elements = parseJson(subChat.messages || '[]');
  if (!Array.isArray(elements)) {
    log.warn('Legacy messages cannot be read', { subChatId: subChat.id });
    return [];
  }
  return uniqueMessages(
    elements.filter(isRecord).map((element, index) => toMessage(element, index, subChat)),
  );
}

function toMessage(
  element: Record<string, unknown>,
  index: number,
  subChat: LegacySubChat,
): NewMessage {
  const { id, role, metadata, createdAt } = element;
  return {
    id: typeof id === 'string' && id.trim() ? id : `legacy-${subChat.id}-${index}`,
    role: role === 'user' || role === 'system' ? role : 'assistant',
    parts: normalizeParts(element),
    metadata: isRecord(metadata) ? metadata : {},
    createdAt: normalizeDate(createdAt) ?? subChat.createdAt,
  };
}

function normalizeParts({ parts, content }: Record<string, unknown>): MessagePart[] {
  if (Array.isArray(parts)) return parts.filter(isRecord) as MessagePart[];
  return [{ type: 'text', text: typeof content === 'string' ? content : '' }];
}

function normalizeDate(value: unknown): Date | undefined {
  const date = new Date(value as string | number);
  return Number.isNaN(date.getTime()) ? undefined : date;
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

/** Messages that came later stay after the old ones. */
function mergeLegacyAndExistingMessages(
  legacy: readonly NewMessage[],
  existing: readonly NewMessage[],
): NewMessage[] {
  const stored = new Map(existing.map((message) => [message.id, message]));
  const old = new Set(legacy.map(({ id }) => id));
  const answers = new Set(
    legacy.filter(({ role }) => role === 'assistant').map(({ parts }) => getUserMessageText(parts)),
  );
  return [
    ...legacy.map((message) => stored.get(message.id) ?? message),
    ...existing.filter(
      (message) => !old.has(message.id) && !isDuplicateAssistantProjection(message, answers),
    ),
  ];
}

/**
 * An answer that was also read from the engine's transcript is there twice, under two ids. It counts once if not a
 * word differs.
 */
function isDuplicateAssistantProjection(
  { parts, metadata }: NewMessage,
  answers: ReadonlySet<string>,
): boolean {
  if (metadata?.source !== sdkTranscriptSource) return false;
  const text = getUserMessageText(parts);
  return text !== '' && answers.has(text);
}

function isSameContent(a: NewMessage, b: NewMessage): boolean {
  return a.role === b.role && JSON.stringify(a.parts) === JSON.stringify(b.parts);
}
