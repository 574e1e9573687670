import type Database from 'better-sqlite3';
import { parseLegacyMessages } from '#main/lib/data/messages/legacy-conversation.ts';
import { partsSql } from '#main/lib/data/messages/message-content.ts';
import { parseMetadata } from '#main/lib/data/messages/stored-message.ts';
import { parseLocalFileAttachmentPath } from '#main/lib/files/attachments/attachment-path.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { toInterruptedAnswer } from '#shared/messages/interrupted-answer.ts';
import type { Message } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { listColumns, readTime } from '../foreign-data/read-rows.ts';
import type { ImportedMessage } from '../workflow/types.ts';
import {
  isLegacyPresentArtifactTool,
  PRESENT_ARTIFACT_PART_TYPE,
  PRESENT_ARTIFACT_TOOL_NAME,
} from './sibling-format.ts';

interface MessageRow {
  id: string;
  sequence: number;
  role: string;
  createdAt: number;
  parts: string;
  metadata: string | null;
}

export type SourceMessage = ImportedMessage & Pick<Message, 'id'>;

const rowsPerStep = 50;

/** Reads the messages of the older edition's conversations, which are rows or, from early versions, one text. */
export class SiblingMessages {
  readonly #database: Database.Database;
  readonly #log: CategoryLogger;
  readonly #rows: Database.Statement<[string, number], MessageRow> | undefined;
  readonly #hasTexts: boolean;

  constructor(database: Database.Database, log: CategoryLogger) {
    this.#database = database;
    this.#log = log;
    this.#hasTexts = listColumns(database, 'sub_chats').includes('messages');
    if (listColumns(database, 'messages').length === 0) return;
    const hasPieces = listColumns(database, 'message_pieces').length > 0;
    this.#rows = database.prepare(
      `SELECT message_id AS id, sequence, role, created_at AS createdAt, metadata,
         ${hasPieces ? partsSql : 'parts'} AS parts
       FROM messages WHERE sub_chat_id = ? AND sequence > ? ORDER BY sequence LIMIT ${rowsPerStep}`,
    );
  }

  /** Yields the messages in steps that do not delay windows. */
  *read(subChatId: string): Generator<SourceMessage[]> {
    let last = -1;
    for (;;) {
      const rows = this.#rows?.all(subChatId, last) ?? [];
      if (rows.length === 0) break;
      last = rows.at(-1)!.sequence;
      yield rows.flatMap((row) => toMessage(row) ?? []);
    }
    if (last === -1 && this.#hasTexts) yield this.#readText(subChatId);
  }

  #readText(subChatId: string): SourceMessage[] {
    const { messages = null, createdAt } =
      this.#database
        .prepare<[string], { messages: string | null; createdAt: unknown }>(
          'SELECT messages, created_at AS createdAt FROM sub_chats WHERE id = ?',
        )
        .get(subChatId) ?? {};
    const startedAt = readTime(createdAt);
    const subChat = {
      id: subChatId,
      chatId: '',
      messages,
      ...(startedAt !== null && { createdAt: new Date(startedAt) }),
    };
    return parseLegacyMessages(subChat, this.#log, 'backfill').map((message) => ({
      ...normalizeMessage(message),
      createdAt: message.createdAt.getTime(),
    }));
  }
}

/** Returns undefined for a damaged message. */
function toMessage(row: MessageRow): SourceMessage | undefined {
  const parts = parseJson(row.parts);
  const { id, role } = row;
  const isKnownRole = role === 'user' || role === 'assistant' || role === 'system';
  if (!isKnownRole || !Array.isArray(parts)) return undefined;
  const usable = parts.filter((part) => isRecord(part) && typeof part.type === 'string');
  const content = { parts: usable as MessagePart[], metadata: parseMetadata(row.metadata) };
  // The other application may be answering just now, which nothing would ever complete here.
  const isOpen = content.metadata.status === 'streaming';
  const message: Message = { id, role, ...(isOpen ? toInterruptedAnswer(content) : content) };
  return { ...normalizeMessage(message), createdAt: readTime(row.createdAt) ?? Date.now() };
}

function normalizeMessage(message: Message): Message {
  return normalizeLegacyPresentPartTypes(message) as Message;
}

/**
 * Returns a copy of a message, or of a value in it, in which files are handed over by the tool of today. References to
 * attachments that only the source has are dropped.
 */
export function normalizeLegacyPresentPartTypes(
  value: unknown,
  dropLocalFileAttachments = false,
): unknown {
  if (Array.isArray(value)) return value.map((item) => normalizeLegacyPresentPartTypes(item));
  if (!isRecord(value)) return value;
  const isLegacy = typeof value.type === 'string' && isLegacyPresentArtifactTool(value.type);
  const isAttachment = parseLocalFileAttachmentPath(value.resourcePath) !== undefined;
  const isMessage = typeof value.role === 'string' && ('parts' in value || 'content' in value);
  const entries = Object.entries(value).flatMap(([key, item]): [string, unknown][] => {
    if (dropLocalFileAttachments && key === 'localFileAttachments') return [];
    if (isAttachment && (key === 'resourcePath' || key === 'localFileReference')) return [];
    if (isLegacy && key === 'type') return [[key, PRESENT_ARTIFACT_PART_TYPE]];
    if (isLegacy && key === 'toolName') return [[key, PRESENT_ARTIFACT_TOOL_NAME]];
    return [[key, normalizeLegacyPresentPartTypes(item, isMessage && key === 'metadata')]];
  });
  return Object.fromEntries(entries);
}
