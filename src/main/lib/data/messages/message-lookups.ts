import type { MessageMetadata } from '#shared/messages/message.ts';
import { prepared, readTransaction } from '../db/database.ts';
import { assertSubChatIdentityAccess } from '../ownership.ts';
import { readHistoryWindow } from './history-window.ts';
import { mayHaveToolsSql, partsBytesSql, partsSql } from './message-content.ts';
import {
  headerColumns,
  type MessageHeader,
  messageColumns,
  type MessageRow,
  parseMetadata,
  rowToMessage,
  type StoredMessage,
} from './stored-message.ts';

const allMessages = `SELECT ${messageColumns} FROM messages
  WHERE sub_chat_id = $subChatId ORDER BY sequence`;

/** Returns the whole conversation without a size limit. Prefer the paged or budgeted reads. */
export function getAllMessagesBySubChat(subChatId: string): StoredMessage[] {
  assertSubChatIdentityAccess(subChatId);
  return prepared<MessageRow>(allMessages).all({ subChatId }).map(rowToMessage);
}

export function getMessageById(subChatId: string, messageId: string): StoredMessage | undefined {
  assertSubChatIdentityAccess(subChatId);
  const row = prepared<MessageRow>(
    `SELECT ${messageColumns} FROM messages
     WHERE sub_chat_id = $subChatId AND message_id = $messageId`,
  ).get({ subChatId, messageId });
  return row && rowToMessage(row);
}

/** Returns the names of the tools that a message has called, without loading its text, which can be very long. */
export function getToolNames(subChatId: string, messageId: string): string[] {
  assertSubChatIdentityAccess(subChatId);
  return prepared<{ toolName: string }>(
    `SELECT json_extract(part.value, '$.toolName') AS toolName
     FROM messages, json_each(${partsSql}) AS part
     WHERE sub_chat_id = $subChatId AND message_id = $messageId AND ${mayHaveToolsSql}
       AND json_extract(part.value, '$.type') LIKE 'tool-%'
     ORDER BY part.key`,
  )
    .all({ subChatId, messageId })
    .map(({ toolName }) => toolName);
}

/** Works like `getMessageById`, but returns an oversized message without its content. */
export function getHistoryMessageById(
  subChatId: string,
  messageId: string,
): StoredMessage | undefined {
  return readTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    const headers = prepared<MessageHeader>(
      `SELECT ${headerColumns} FROM messages
       WHERE sub_chat_id = $subChatId AND message_id = $messageId`,
    ).all({ subChatId, messageId });
    return readHistoryWindow(headers)[0];
  });
}

export function getMessageSequenceEntries(subChatId: string): { id: string; sequence: number }[] {
  assertSubChatIdentityAccess(subChatId);
  return prepared<{ id: string; sequence: number }>(
    'SELECT message_id AS id, sequence FROM messages WHERE sub_chat_id = $subChatId ORDER BY sequence',
  ).all({ subChatId });
}

export function getMessageMetadataBySubChat(subChatId: string): MessageMetadata[] {
  assertSubChatIdentityAccess(subChatId);
  return prepared<{ metadata: string | null }>(
    'SELECT metadata FROM messages WHERE sub_chat_id = $subChatId ORDER BY sequence',
  )
    .all({ subChatId })
    .map(({ metadata }) => parseMetadata(metadata));
}

/** Returns whether a non-empty assistant message precedes the sequence number. */
export function hasAssistantHistoryBeforeSequence(subChatId: string, sequence: number): boolean {
  assertSubChatIdentityAccess(subChatId);
  const found = prepared(
    `SELECT 1 FROM messages WHERE sub_chat_id = $subChatId AND sequence < $sequence
     AND role = 'assistant' AND ${partsBytesSql} > 2 LIMIT 1`,
  ).get({ subChatId, sequence });
  return found !== undefined;
}

/** Returns whether the agent may have missed another message: an unsent question, or an answer that it has forgotten. */
export function hasUnseenMessages(subChatId: string, currentMessageId: string): boolean {
  assertSubChatIdentityAccess(subChatId);
  const found = prepared(
    `SELECT 1 FROM messages WHERE sub_chat_id = $subChatId AND message_id <> $currentMessageId AND
     (metadata ->> '$.promptApproval.pending' OR metadata ->> '$.isReplaced') LIMIT 1`,
  ).get({ subChatId, currentMessageId });
  return found !== undefined;
}
