import type { Message } from '#shared/messages/message.ts';
import { prepared, readTransaction } from '../db/database.ts';
import { assertSubChatIdentityAccess } from '../ownership.ts';
import { mayHaveWordSql, partsBytesSql, partsSql } from './message-content.ts';
import {
  messageColumns,
  type MessageRow,
  rowToMessage,
  type StoredMessage,
} from './stored-message.ts';

const maxOutputLength = 2000;
/** The parts of a shorter message are returned as they are. */
const minShortenedBytes = 64 * 1024;

// Everything is cut inside of SQLite, because an answer can hold many megabytes of tool outputs.
// Taking the parts of a long text apart needs a dozen times its size, so one that has nothing to cut is left alone.
const shortenedParts = `CASE
  WHEN instr($contentOf, role) = 0 THEN '[]'
  WHEN ${partsBytesSql} < ${minShortenedBytes} THEN parts
  WHEN NOT (${mayHaveWordSql('output"')} OR ${mayHaveWordSql('Data"')}) THEN ${partsSql}
  ELSE (SELECT json_group_array(json(iif(length(part.value ->> '$.output') > ${maxOutputLength},
    json_set(part.value, '$.output', substr(part.value ->> '$.output', 1, ${maxOutputLength})),
    json_remove(part.value, '$.data.base64Data'))))
  FROM json_each(${partsSql}) AS part) END`;

/**
 * Returns the latest messages, oldest first, however large they are. Long messages come with only the beginnings of tool
 * outputs and without the data of pictures. Messages of other roles than `contentOf` come without parts, and cost nothing.
 * `omittedCount` is the number of earlier messages.
 */
export function readRecentMessages({
  subChatId,
  beforeSequence,
  limit,
  contentOf = ['user', 'assistant', 'system'],
}: {
  subChatId: string;
  beforeSequence?: number;
  limit: number;
  contentOf?: readonly Message['role'][];
}): { messages: StoredMessage[]; omittedCount: number } {
  return readTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    const range = { subChatId, before: beforeSequence ?? Number.MAX_SAFE_INTEGER };
    const { count } = prepared<{ count: number }>(
      'SELECT count(*) AS count FROM messages WHERE sub_chat_id = $subChatId AND sequence < $before',
    ).get(range)!;
    const messages = prepared<MessageRow>(
      `SELECT ${messageColumns.replace(partsSql, () => shortenedParts)} FROM messages
       WHERE sub_chat_id = $subChatId AND sequence < $before ORDER BY sequence DESC LIMIT $limit`,
    )
      .all({ ...range, limit: Math.max(1, Math.floor(limit)), contentOf: contentOf.join(' ') })
      .map(rowToMessage)
      .toReversed();
    return { messages, omittedCount: count - messages.length };
  });
}
