import { prepared } from '../db/database.ts';
import {
  type MessageHeader,
  messageColumns,
  type MessageRow,
  rowToMessage,
  type StoredMessage,
  toStoredMessage,
} from './stored-message.ts';

/**
 * "page" is for showing a conversation. "artifact" leaves the metadata out. "raw" reads everything, whatever
 * its size, for callers that bound it themselves.
 */
export type HistoryReadMode = 'page' | 'artifact' | 'raw';

const DEFAULT_READ_LIMIT_BYTES = 8 * 1024 * 1024;
let historyReadLimitBytes = DEFAULT_READ_LIMIT_BYTES;

/** How much of a conversation is read at once. */
export function getHistoryReadLimitBytes(): number {
  return historyReadLimitBytes;
}

/** For the setting that says how much of a conversation is shown at once. */
export function setLimitBytes(bytes = DEFAULT_READ_LIMIT_BYTES): void {
  historyReadLimitBytes = bytes;
}

/**
 * Loads the messages of the headers, the first ones first, until the budget is spent. One that alone exceeds
 * the whole budget comes without its content, so it never hides those around it.
 */
export function readHistoryWindow(
  headers: readonly MessageHeader[],
  mode: HistoryReadMode = 'page',
): StoredMessage[] {
  const budget = mode === 'raw' ? Infinity : historyReadLimitBytes;
  const isOmitted = (header: MessageHeader) => cost(header, mode) > budget;
  let left = budget;
  const admitted: MessageHeader[] = [];
  for (const header of headers) {
    if (!isOmitted(header)) {
      if (cost(header, mode) > left) break;
      left -= cost(header, mode);
    }
    admitted.push(header);
  }

  const loaded = loadMessages(
    admitted.filter((header) => !isOmitted(header)),
    mode,
  );
  return admitted.map(
    (header) =>
      loaded.get(header.rowId) ?? {
        ...toStoredMessage(header, [], {}),
        historyContentOmitted: true,
      },
  );
}

function cost({ partsBytes, metadataBytes }: MessageHeader, mode: HistoryReadMode): number {
  return mode === 'artifact' ? partsBytes : partsBytes + metadataBytes;
}

function loadMessages(
  headers: readonly MessageHeader[],
  mode: HistoryReadMode,
): Map<number, StoredMessage> {
  const rows = prepared<MessageRow>(
    `SELECT ${messageColumns} FROM messages WHERE row_id IN (SELECT value FROM json_each($rowIds))`,
  ).all({ rowIds: JSON.stringify(headers.map(({ rowId }) => rowId)) });
  return new Map(
    rows.map((row) => [
      row.rowId,
      rowToMessage(mode === 'artifact' ? { ...row, metadata: null } : row),
    ]),
  );
}
