import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Message, MessageMetadata } from '#shared/messages/message.ts';
import { createRecordId } from '../db/columns.ts';
import { getDatabase, prepared, withDatabase } from '../db/database.ts';
import { assertSubChatIdentityAccess, identityTransaction } from '../ownership.ts';
import { assertChatPrivateReferenceCommit } from '../workspaces/private-references.ts';
import { partsSql, storePieces, toMessageContent } from './message-content.ts';
import { type StoredMessage, toStoredMessage } from './stored-message.ts';
import { bumpMessageWriteVersion } from './write-versions.ts';

const log = createCategoryLogger('Messages');

export interface NewMessage extends Omit<Message, 'metadata'> {
  metadata?: MessageMetadata;
  createdAt?: Date;
}

interface Conversation {
  chatId: string;
  subChatId: string;
}

interface MessagePosition {
  rowId: number;
  sequence: number;
  createdAt: number;
}

const SLOW_MESSAGE_WRITE_MS = 200;
const slowReportIntervalMs = 60_000;
let lastSlowReport = -Infinity;

const insertMessage = `INSERT INTO messages (id, message_id, chat_id, sub_chat_id, sequence, role,
    created_at, updated_at, metadata, searchable_text, parts)
  VALUES ($id, $messageId, $chatId, $subChatId,
    (SELECT coalesce(max(sequence) + 1, 0) FROM messages WHERE sub_chat_id = $subChatId),
    $role, $createdAt, $updatedAt, $metadata, $searchableText, $parts)`;
const returnPosition = 'RETURNING row_id AS rowId, sequence, created_at AS createdAt';
const appendStatement = `${insertMessage} ${returnPosition}`;
/** The forms of a message's tool calls. They change while its turn runs, and the turn does not know them. */
export const formMetadataKeys = {
  journals: 'a2uiPresentations',
  states: 'a2uiPresentationStates',
} as const;
const keepForms = Object.values(formMetadataKeys)
  .map((key) => `'$.${key}', json_extract(messages.metadata, '$.${key}')`)
  .join(', ');
const saveStatement = `${insertMessage} ON CONFLICT (sub_chat_id, message_id) DO UPDATE SET
    metadata = iif(instr(messages.metadata, '"${formMetadataKeys.states}"') > 0,
      json_set(excluded.metadata, ${keepForms}), excluded.metadata),
    searchable_text = excluded.searchable_text, parts = excluded.parts, updated_at = excluded.updated_at
  ${returnPosition}`;

/** Appends a message to its conversation. */
export function appendMessage(input: Conversation & { message: NewMessage }): StoredMessage {
  const start = performance.now();
  const stored = identityTransaction(() => {
    assertSubChatIdentityAccess(input.subChatId, getChatIdentityScope(), input.chatId);
    return appendMessageWithDb(input);
  });
  reportSlowWrite(input.message, performance.now() - start);
  return stored;
}

export function appendMessages(
  input: Conversation & { messages: readonly NewMessage[] },
): StoredMessage[] {
  return identityTransaction(() => {
    assertSubChatIdentityAccess(input.subChatId, getChatIdentityScope(), input.chatId);
    return input.messages.map((message) => appendMessageWithDb({ ...input, message }));
  });
}

/** Appends a message, or updates it in place if its id exists. Used for answers that are still streaming. */
export function saveMessage(input: Conversation & { message: NewMessage }): StoredMessage {
  return identityTransaction(() => {
    assertSubChatIdentityAccess(input.subChatId, getChatIdentityScope(), input.chatId);
    return writeMessage(saveStatement, input, input.message);
  });
}

/** Replaces a conversation's messages without checking its owner. Call it inside a transaction. */
export function rewriteMessages(
  conversation: Conversation,
  messages: readonly NewMessage[],
): StoredMessage[] {
  const { subChatId } = conversation;
  prepared('DELETE FROM messages WHERE sub_chat_id = $subChatId').run({ subChatId });
  bumpMessageWriteVersion(subChatId);
  return messages.map((message) => appendMessageWithDb({ ...conversation, message }));
}

/** Appends a message without checking its owner. Call it inside a transaction. */
export function appendMessageWithDb(
  input: Conversation & { message: NewMessage },
  database = getDatabase(),
): StoredMessage {
  return withDatabase(database, () => writeMessage(appendStatement, input, input.message));
}

export function updateMessageMetadata(input: {
  subChatId: string;
  messageId: string;
  metadata: MessageMetadata;
}): void {
  const { subChatId, messageId, metadata } = input;
  assertSubChatIdentityAccess(subChatId);
  prepared(
    `UPDATE messages SET metadata = $metadata, updated_at = $updatedAt
     WHERE sub_chat_id = $subChatId AND message_id = $messageId`,
  ).run({
    subChatId,
    messageId,
    metadata: JSON.stringify(metadata),
    updatedAt: seconds(new Date()),
  });
  bumpMessageWriteVersion(subChatId);
}

/** Deletes a message and returns whether it existed. */
export function deleteMessageById(input: { subChatId: string; messageId: string }): boolean {
  const { subChatId, messageId } = input;
  assertSubChatIdentityAccess(subChatId);
  const { changes } = prepared(
    'DELETE FROM messages WHERE sub_chat_id = $subChatId AND message_id = $messageId',
  ).run({ subChatId, messageId });
  bumpMessageWriteVersion(subChatId);
  return changes > 0;
}

export function deleteMessagesAfter(subChatId: string, sequence: number): void {
  assertSubChatIdentityAccess(subChatId);
  bumpMessageWriteVersion(subChatId);
  prepared('DELETE FROM messages WHERE sub_chat_id = $subChatId AND sequence > $sequence').run({
    subChatId,
    sequence,
  });
}

function writeMessage(
  statement: string,
  { chatId, subChatId }: Conversation,
  message: NewMessage,
): StoredMessage {
  const { id, role, parts, metadata = {}, createdAt = new Date() } = message;
  assertChatPrivateReferenceCommit({ parts, metadata }, () => readStoredContent(subChatId, id));
  const content = toMessageContent(parts);
  const { rowId, ...position } = prepared<MessagePosition>(statement).get({
    id: createRecordId(),
    messageId: id,
    chatId,
    subChatId,
    role,
    createdAt: seconds(createdAt),
    updatedAt: seconds(new Date()),
    metadata: JSON.stringify(metadata),
    searchableText: content.searchableText.column,
    parts: content.parts.column,
  })!;
  storePieces(rowId, content);
  bumpMessageWriteVersion(subChatId);
  return toStoredMessage({ messageId: id, role, ...position }, parts, metadata);
}

function readStoredContent(subChatId: string, messageId: string) {
  return prepared<{ parts: string; metadata: string | null }>(
    `SELECT ${partsSql} AS parts, metadata FROM messages
     WHERE sub_chat_id = $subChatId AND message_id = $messageId`,
  ).get({ subChatId, messageId });
}

function reportSlowWrite({ role, parts }: NewMessage, duration: number): void {
  if (duration < SLOW_MESSAGE_WRITE_MS || performance.now() - lastSlowReport < slowReportIntervalMs)
    return;
  lastSlowReport = performance.now();
  log.warn('Slow message append transaction', {
    role,
    partCount: parts.length,
    transactionMs: Math.round(duration),
  });
}

function seconds(date: Date): number {
  return Math.floor(date.getTime() / 1000);
}
