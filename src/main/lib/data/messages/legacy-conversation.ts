import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson, pruneJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { extractSearchableTextFromParts } from '#shared/messages/searchable-text.ts';
import { createRecordId } from '../db/columns.ts';
import type { messages } from './schema.ts';
import type { StoredMessage } from './stored-message.ts';

// Older versions stored a whole conversation as one JSON array in `sub_chats.messages`. This file converts it.

export interface LegacySubChat {
  id: string;
  chatId: string;
  messages: string | null;
  /** The creation time of messages that have none of their own. */
  createdAt?: Date;
}

type LegacyElement = Record<string, unknown>;
type MessageInsert = typeof messages.$inferInsert;

/** Returns the messages of the legacy array, or an empty list if it is unreadable. */
export function parseLegacyMessages(
  subChat: LegacySubChat,
  log: CategoryLogger,
  purpose: 'backfill' | 'repair' = 'repair',
): StoredMessage[] {
  const subChatId = subChat.id;
  let elements: unknown;
  try {
    elements = JSON.parse(pruneJson(subChat.messages || '[]'));
  } catch (error) {
    const fields = { subChatId, error: errorMessage(error) };
    log.warn(`Legacy messages ${purpose} skipped because JSON parse failed`, fields);
  }
  if (!Array.isArray(elements)) return [];

  const byId = new Map<string, StoredMessage>();
  for (const [index, element] of elements.entries()) {
    if (!isRecord(element)) continue;
    const message = legacyMessageToStoredMessage(element, subChatId, index, subChat.createdAt);
    const id = findUnusedId(message, byId);
    if (id !== undefined) byId.set(id, { ...message, id });
    else {
      const fields = { subChatId, messageId: message.id };
      log.warn(`Legacy messages ${purpose} skipped duplicate message id`, fields);
    }
  }
  return [...byId.values()];
}

/** Builds the row of one element of the array. Its index becomes the sequence. */
export function legacyMessageToInsert(
  element: LegacyElement,
  chatId: string,
  subChatId: string,
  index: number,
): MessageInsert {
  const message = legacyMessageToStoredMessage(element, subChatId, index);
  return {
    id: createRecordId(),
    messageId: message.id,
    chatId,
    subChatId,
    sequence: index,
    role: message.role,
    parts: JSON.stringify(message.parts),
    metadata: JSON.stringify(message.metadata),
    searchableText: extractSearchableTextFromParts(message.parts),
    searchStatus: 'ready',
    createdAt: message.createdAt,
    updatedAt: new Date(),
  };
}

function legacyMessageToStoredMessage(
  element: LegacyElement,
  subChatId: string,
  index: number,
  fallbackDate = new Date(),
): StoredMessage {
  const { id, role } = element;
  return {
    id: typeof id === 'string' && id.trim() ? id : `legacy-${subChatId}-${index}`,
    role: role === 'user' || role === 'system' ? role : 'assistant',
    parts: normalizeParts(element),
    metadata: normalizeMetadata(element.metadata),
    sequence: index,
    createdAt: normalizeDate(element.createdAt) ?? fallbackDate,
  };
}

/** Accepts `parts` as a list or as JSON text, and `content` as a text or as a list of blocks if there are no parts. */
function normalizeParts({ parts, content }: LegacyElement): MessagePart[] {
  const list = typeof parts === 'string' ? parseJson(pruneJson(parts)) : parts;
  if (Array.isArray(list) && (list.length > 0 || content === undefined)) {
    return list.filter((part) => isRecord(part) && typeof part.type === 'string') as MessagePart[];
  }
  return [content ?? list ?? parts].flat().flatMap((block): MessagePart[] => {
    const text = isRecord(block) ? block.text : block;
    return typeof text === 'string' ? [{ type: 'text', text }] : [];
  });
}

function normalizeMetadata(value: unknown): MessageMetadata {
  const metadata = typeof value === 'string' ? parseJson(pruneJson(value)) : value;
  return isRecord(metadata) ? metadata : {};
}

function normalizeDate(value: unknown): Date | undefined {
  if (typeof value !== 'string' && typeof value !== 'number' && !(value instanceof Date))
    return undefined;
  const date = new Date(value);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

/** Legacy ids can repeat. Returns undefined for an exact copy, and a suffixed id for different content. */
function findUnusedId(
  message: StoredMessage,
  byId: ReadonlyMap<string, StoredMessage>,
): string | undefined {
  for (let copy = 1; ; copy += 1) {
    const id = copy === 1 ? message.id : `${message.id}-${copy}`;
    const other = byId.get(id);
    if (!other) return id;
    const isSame =
      other.role === message.role && JSON.stringify(other.parts) === JSON.stringify(message.parts);
    if (isSame) return undefined;
  }
}
