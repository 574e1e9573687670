import { prepared } from '../db/database.ts';
import {
  type MessageHeader,
  messageColumns,
  type MessageRow,
  rowToMessage,
  type StoredMessage,
  toStoredMessage,
} from './stored-message.ts';

/** How much of a conversation is read at once. */
const historyReadLimitBytes = 8 * 1024 * 1024;

/**
 * Loads the messages of the headers, the first ones first, until the budget is spent. One that alone exceeds
 * the whole budget comes without its content, so it never hides those around it.
 */
export function readHistoryWindow(headers: readonly MessageHeader[]): StoredMessage[] {
  let left = historyReadLimitBytes;
  const admitted: MessageHeader[] = [];
  for (const header of headers) {
    const bytes = isTooLarge(header) ? 0 : sizeOf(header);
    if (bytes > left) break;
    left -= bytes;
    admitted.push(header);
  }
  const loaded = loadMessages(admitted.filter((header) => !isTooLarge(header)));
  return admitted.map(
    (header) =>
      loaded.get(header.rowId) ?? {
        ...toStoredMessage(header, [], {}),
        historyContentOmitted: true,
      },
  );
}

function isTooLarge(header: MessageHeader): boolean {
  return sizeOf(header) > historyReadLimitBytes;
}

function sizeOf({ partsBytes, metadataBytes }: MessageHeader): number {
  return partsBytes + metadataBytes;
}

function loadMessages(headers: readonly MessageHeader[]): Map<number, StoredMessage> {
  const rows = prepared<MessageRow>(
    `SELECT ${messageColumns} FROM messages WHERE row_id IN (SELECT value FROM json_each($rowIds))`,
  ).all({ rowIds: JSON.stringify(headers.map(({ rowId }) => rowId)) });
  return new Map(rows.map((row) => [row.rowId, rowToMessage(row)]));
}
