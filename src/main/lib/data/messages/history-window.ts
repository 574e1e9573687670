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
 * "page" reads within the byte budget. "artifact" does the same without metadata. "raw" has no budget, so the
 * caller must limit the read.
 */
export type HistoryReadMode = 'page' | 'artifact' | 'raw';

const DEFAULT_READ_LIMIT_BYTES = 8 * 1024 * 1024;
let historyReadLimitBytes = DEFAULT_READ_LIMIT_BYTES;

/** Returns the byte budget of one history read. */
export function getHistoryReadLimitBytes(): number {
  return historyReadLimitBytes;
}

/** Sets the byte budget of one history read. Without an argument, it restores the default. */
export function setLimitBytes(bytes = DEFAULT_READ_LIMIT_BYTES): void {
  historyReadLimitBytes = bytes;
}

/**
 * Loads messages in the order of the headers until the byte budget is spent. A message that exceeds the whole
 * budget is returned without content, so that it does not hide its neighbours.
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
