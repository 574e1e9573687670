import { prepared } from '../db/database.ts';
import { assertSubChatIdentityAccess } from '../ownership.ts';
import {
  messageColumns,
  type MessageRow,
  rowToMessage,
  type StoredMessage,
} from './stored-message.ts';

/** The whole conversation, whatever its size: only for work that needs every word of it. */
export function getAllMessagesBySubChat(subChatId: string): StoredMessage[] {
  assertSubChatIdentityAccess(subChatId);
  return prepared<MessageRow>(
    `SELECT ${messageColumns} FROM messages WHERE sub_chat_id = $subChatId ORDER BY sequence`,
  )
    .all({ subChatId })
    .map(rowToMessage);
}

export function findMessageById(subChatId: string, messageId: string): StoredMessage | undefined {
  assertSubChatIdentityAccess(subChatId);
  const row = prepared<MessageRow>(
    `SELECT ${messageColumns} FROM messages
     WHERE sub_chat_id = $subChatId AND message_id = $messageId`,
  ).get({ subChatId, messageId });
  return row && rowToMessage(row);
}
