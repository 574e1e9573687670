import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { prepared } from '../db/database.ts';
import type { NewMessage } from './message-writes.ts';

// Older versions kept a conversation as one text in its sub-chat.

const log = createCategoryLogger('LegacyMessages');

interface LegacySubChat {
  id: string;
  chatId: string;
  messages: string;
  /** In seconds. */
  createdAt: number;
}

export interface LegacyConversation {
  chatId: string;
  subChatId: string;
  messages: readonly NewMessage[];
}

/** Longer than an empty list. To ask for its length does not read the text. */
const hasLegacyText = 'octet_length(messages) > 2';
/** The sub-chats whose texts say nothing, so that they are not read again for each page. */
const unreadable = new Set<string>();

/** The sub-chats that still have such a text, the last used first. */
export function listLegacySubChats(): string[] {
  const rows = prepared<{ id: string }>(
    `SELECT sub_chats.id FROM sub_chats JOIN chats ON chats.id = chat_id
     WHERE ${hasLegacyText} ORDER BY last_round_started_at DESC`,
  ).all({});
  return rows.map(({ id }) => id);
}

export function isLegacySubChat(subChatId: string): boolean {
  const found = prepared(`SELECT 1 FROM sub_chats WHERE id = $subChatId AND ${hasLegacyText}`);
  return found.get({ subChatId }) !== undefined;
}

export function readLegacyConversation(subChatId: string): LegacyConversation | undefined {
  if (unreadable.has(subChatId)) return undefined;
  const subChat = prepared<LegacySubChat>(
    `SELECT id, chat_id AS chatId, messages, created_at AS createdAt FROM sub_chats
     WHERE id = $subChatId AND ${hasLegacyText}`,
  ).get({ subChatId });
  if (!subChat) return undefined;
  const elements = parseJson(subChat.messages);
  const records = Array.isArray(elements) ? elements.filter(isRecord) : [];
  if (records.length === 0) {
    log.warn('Legacy messages cannot be read', { subChatId });
    unreadable.add(subChatId);
    return undefined;
  }
  const messages = records.map((record, index) => toMessage(record, index, subChat));
  return { chatId: subChat.chatId, subChatId, messages: uniqueMessages(messages) };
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
    createdAt: normalizeDate(createdAt) ?? new Date(subChat.createdAt * 1000),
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

function isSameContent(a: NewMessage, b: NewMessage): boolean {
  return a.role === b.role && JSON.stringify(a.parts) === JSON.stringify(b.parts);
}
