import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { prepared, readTransaction } from '../db/database.ts';
import { assertSubChatIdentityAccess } from '../ownership.ts';
import { readHistoryWindow } from './history-window.ts';
import { partsSql } from './message-content.ts';
import {
  headerColumns,
  type MessageHeader,
  parseMetadata,
  type StoredMessage,
  toStoredMessage,
} from './stored-message.ts';

/**
 * `names` lists the tools whose calls count as receipts of work done. `wrappers` lists tools that call another
 * tool by name.
 */
interface ReceiptTools {
  names: readonly string[];
  wrappers: readonly string[];
}

const HISTORY_BATCH_ROWS = 100;
const HISTORY_MAX_MESSAGE_BYTES = 1024 * 1024;
/** Limits for scanning oversized messages for receipts: per message, and in total. */
const RECEIPT_MAX_SOURCE_BYTES = 64 * 1024 * 1024;
const RECEIPT_MAX_SCAN_BYTES = 256 * 1024 * 1024;

/**
 * Passes the assistant messages of a conversation to `work`, without metadata and without oversized messages.
 * `work` may iterate over them more than once. `maxRows` restricts them to the conversation's newest rows.
 */
export function withArtifactHistoryMessages<Result>(
  subChatId: string,
  work: (messages: Iterable<StoredMessage>) => Result,
  maxRows?: number,
): Result {
  return readTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    const first = prepared<{ sequence: number }>(
      `SELECT sequence FROM messages WHERE sub_chat_id = $subChatId
       ORDER BY sequence DESC LIMIT 1 OFFSET $skip`,
    ).get({ subChatId, skip: (maxRows ?? Number.MAX_SAFE_INTEGER) - 1 });
    const after = (first?.sequence ?? 0) - 1;
    return work({ [Symbol.iterator]: () => iterateHistoryMessages(subChatId, 'assistant', after) });
  });
}

/**
 * Passes the messages after a user message to `work`, or returns undefined if that message does not exist. The
 * iterable is valid only during the call. With `receiptTools`, an oversized message is reduced to the calls of
 * those tools instead of being skipped.
 */
export function withHistoryMessagesAfterUserMessage<Result>(
  request: {
    chatId: string;
    subChatId: string;
    userMessageId: string;
    receiptTools?: ReceiptTools;
  },
  work: (messages: Iterable<StoredMessage>) => Result,
): Result | undefined {
  const { chatId, subChatId, userMessageId, receiptTools } = request;
  return readTransaction(() => {
    assertSubChatIdentityAccess(subChatId, getChatIdentityScope(), chatId);
    const question = prepared<{ sequence: number }>(
      `SELECT sequence FROM messages
       WHERE sub_chat_id = $subChatId AND message_id = $userMessageId AND role = 'user'`,
    ).get({ subChatId, userMessageId });
    if (!question) return undefined;
    return work(iterateHistoryMessages(subChatId, null, question.sequence, receiptTools));
  });
}

/** Loads one batch at a time, so that memory use does not grow with the conversation. */
function* iterateHistoryMessages(
  subChatId: string,
  role: StoredMessage['role'] | null,
  after: number,
  receiptTools?: ReceiptTools,
): Generator<StoredMessage, void, undefined> {
  let scanBytes = RECEIPT_MAX_SCAN_BYTES;
  for (;;) {
    const headers = prepared<MessageHeader>(
      `SELECT ${headerColumns} FROM messages WHERE sub_chat_id = $subChatId AND sequence > $after
       AND role = coalesce($role, role) ORDER BY sequence LIMIT ${HISTORY_BATCH_ROWS}`,
    ).all({ subChatId, role, after });
    const messages = readHistoryWindow(headers, receiptTools ? 'page' : 'artifact');
    for (const [index, message] of messages.entries()) {
      after = message.sequence;
      const header = headers[index]!;
      if (!message.historyContentOmitted) {
        yield message;
      } else if (receiptTools) {
        const isReadable =
          header.role === 'assistant' &&
          header.partsBytes <= Math.min(RECEIPT_MAX_SOURCE_BYTES, scanBytes);
        if (isReadable) scanBytes -= header.partsBytes;
        const receipts = isReadable ? readOversizedHistoryReceipts(header.rowId, receiptTools) : [];
        yield toStoredMessage(header, receipts, readMetadata(header));
      }
    }
    if (headers.length < HISTORY_BATCH_ROWS && messages.length === headers.length) return;
  }
}

function readMetadata({ rowId, metadataBytes }: MessageHeader): StoredMessage['metadata'] {
  if (metadataBytes > HISTORY_MAX_MESSAGE_BYTES) return {};
  const row = prepared<{ metadata: string | null }>(
    'SELECT metadata FROM messages WHERE row_id = $rowId',
  ).get({ rowId });
  return parseMetadata(row?.metadata ?? null);
}

/** Filters the parts in SQL, so that the oversized message is never parsed in JavaScript. */
function readOversizedHistoryReceipts(
  rowId: number,
  { names, wrappers }: ReceiptTools,
): MessagePart[] {
  const rows = prepared<{ part: string }>(
    `WITH calls AS (
       SELECT part.key AS position, part.value AS part,
         CASE json_extract(part.value, '$.type') WHEN 'dynamic-tool'
           THEN json_extract(part.value, '$.toolName')
           ELSE substr(json_extract(part.value, '$.type'), 6) END AS tool,
         json_extract(part.value, '$.input.toolName') AS wrapped
       FROM messages, json_each(${partsSql}) AS part
       WHERE row_id = $rowId AND (json_extract(part.value, '$.type') LIKE 'tool-%'
         OR json_extract(part.value, '$.type') = 'dynamic-tool'))
     SELECT part FROM calls WHERE tool IN (SELECT value FROM json_each($names))
       OR (tool IN (SELECT value FROM json_each($wrappers))
         AND iif(wrapped LIKE 'tool-%', substr(wrapped, 6), wrapped)
           IN (SELECT value FROM json_each($names)))
     ORDER BY position`,
  ).all({ rowId, names: JSON.stringify(names), wrappers: JSON.stringify(wrappers) });
  return rows.map(({ part }) => JSON.parse(part) as MessagePart);
}
