import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { reportDatabaseFailure } from '../db/damage.ts';
import { isDatabaseOpen, prepared, writeTransaction } from '../db/database.ts';
import { toIndexedText } from './search-terms.ts';

const log = createCategoryLogger('MessageSearch');

/** What comes later in a message, such as the rest of a long log, is not found. */
const maxIndexedLength = 64_000;
const batchRows = 200;

/**
 * Brings the index up to date with the messages. Many at once take a fifth of the time that indexing each
 * with its own commit would. Stops when the time is up and answers whether all is done.
 */
export function indexPendingMessages(maxMs: number): boolean {
  const end = performance.now() + maxMs;
  for (;;) {
    const isDone = writeTransaction(() => indexBatch(end));
    if (isDone) return true;
    if (performance.now() > end) return false;
  }
}

/** Keeps the index close behind the messages, in steps too short to be felt. */
export function startMessageIndexing(): Dispose {
  let timer: NodeJS.Timeout;
  const wait = (milliseconds: number): void => {
    timer = setTimeout(step, milliseconds).unref();
  };
  const step = (): void => {
    try {
      const isDone = !isDatabaseOpen() || indexPendingMessages(8);
      wait(isDone ? 2000 : 40);
    } catch (error) {
      reportDatabaseFailure(error);
      log.error('Messages could not be indexed', error);
      wait(60_000);
    }
  };
  wait(2000);
  return () => clearTimeout(timer);
}

/** A part of the work in one transaction; answers whether there was no more. */
function indexBatch(end: number): boolean {
  const pending = prepared<{ rowId: number; isNew: 0 | 1 }>(
    `SELECT * FROM (SELECT row_id AS rowId, 0 AS isNew FROM messages_fts_outdated
       ORDER BY row_id LIMIT ${batchRows})
     UNION ALL
     SELECT * FROM (SELECT row_id, 1 FROM messages
       WHERE row_id > (SELECT indexed_row_id FROM messages_fts_progress)
       ORDER BY row_id LIMIT ${batchRows})`,
  ).all({});
  if (pending.length === 0) return true;
  let lastNew = 0;
  let count = 0;
  for (const { rowId, isNew } of pending) {
    indexMessage(rowId);
    if (isNew) lastNew = rowId;
    else prepared('DELETE FROM messages_fts_outdated WHERE row_id = $rowId').run({ rowId });
    count += 1;
    if (performance.now() > end) break;
  }
  // The number of a deleted message is used again when it was the last one.
  prepared(
    `UPDATE messages_fts_progress SET indexed_row_id = min(
       max(indexed_row_id, $lastNew), (SELECT coalesce(max(row_id), 0) FROM messages))`,
  ).run({ lastNew });
  return count === pending.length && pending.length < batchRows;
}

function indexMessage(rowId: number): void {
  const text = prepared<{ text: string | null }>(
    `SELECT substr(searchable_text, 1, ${maxIndexedLength}) AS text FROM messages WHERE row_id = $rowId`,
  ).get({ rowId })?.text;
  if (text) {
    prepared(
      'INSERT OR REPLACE INTO messages_fts (rowid, searchable_text) VALUES ($rowId, $terms)',
    ).run({ rowId, terms: toIndexedText(text) });
  } else {
    prepared('DELETE FROM messages_fts WHERE rowid = $rowId').run({ rowId });
  }
}
