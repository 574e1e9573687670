import { setTimeout as sleep } from 'node:timers/promises';
import type Database from 'better-sqlite3';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { reportDatabaseFailure } from '../db/damage.ts';
import {
  getDatabase,
  isDatabaseOpen,
  prepared,
  withDatabase,
  writeTransaction,
} from '../db/database.ts';
import { overwriting, writeBackLog } from '../db/overwriting.ts';
import { clearSearchIndex } from '../db/schema-repairs.ts';
import { hasTable } from '../db/table-contract.ts';
import { readSearchablePieces, searchableBytesSql } from './message-content.ts';
import { toIndexedText } from './search-terms.ts';

const log = createCategoryLogger('MessageSearch');

const batchRows = 200;
/** Background indexing holds the write lock for one step at a time and then pauses. */
const stepMs = 8;
const pauseMs = 40;
/** A search indexes the latest messages itself. */
const checkIntervalMs = 10_000;
/** The index is rebuilt when it holds less than this share of the messages that it should hold. */
const minIndexedShare = 0.9;
/** An entry of `messages_fts_outdated` that stands for the words of deleted messages. No message has this row id. */
const deletedTextMark = 0;
/** The size of one step of merging the index, in pages. */
const mergePages = 64;
/** With more terms, SQLite is faster to merge all entries of a prefix. */
const maxQueryTerms = 100;
/** The repetitions of this many words are found at a time. */
const maxDistinctWords = 50_000;

/** Rebuilds the index if it has lost entries. The rebuild runs in short steps and resumes after a restart. */
export async function backfillMessagesFts(
  database = getDatabase(),
  logger: CategoryLogger = log,
): Promise<void> {
  const { $client } = database;
  const counts = countIfIncomplete($client);
  if (!counts) return;
  logger.info('Backfilling messages_fts', counts);
  writeTransaction(() => clearSearchIndex($client), database);
  while (!withDatabase(database, () => indexPendingMessages(stepMs))) await sleep(pauseMs);
  logger.info('Messages FTS backfill completed', { indexed: count($client, 'messages_fts') });
}

/**
 * Returns how many messages the index should hold, and how many it does, if it has lost entries. This reads the whole
 * table of the messages.
 */
export function countIfIncomplete(
  client: Database.Database,
): { messages: number; fts: number } | undefined {
  if (!hasTable(client, 'messages_fts')) return undefined;
  // Messages without text never get an entry, and those still waiting to be indexed are not lost.
  const counts = client.transaction(() => ({
    messages: count(
      client,
      `messages WHERE ${searchableBytesSql} > 0
        AND row_id <= (SELECT indexed_row_id FROM messages_fts_progress)
        AND row_id NOT IN messages_fts_outdated`,
    ),
    fts: count(client, 'messages_fts'),
  }))();
  return counts.fts < minIndexedShare * counts.messages ? counts : undefined;
}

function count(client: Database.Database, source: string): number {
  return client.prepare<[], number>(`SELECT count(*) FROM ${source}`).pluck().get()!;
}

/**
 * Has the next indexing also erase the words of deleted messages. SQLite only marks the entries of a message as
 * deleted, and their words would stay readable in the file.
 */
export function eraseDeletedTextFromIndex(): void {
  prepared('INSERT OR IGNORE INTO messages_fts_outdated VALUES ($mark)').run({
    mark: deletedTextMark,
  });
}

/**
 * Indexes new and changed messages in batches, which is five times faster than one commit per message. Stops
 * after `maxMs` and returns whether the index is up to date.
 */
export function indexPendingMessages(maxMs: number): boolean {
  const end = performance.now() + maxMs;
  for (;;) {
    const isDone = writeTransaction(() => indexBatch(end));
    if (isDone) return eraseDeletedText(end);
    if (performance.now() > end) return false;
  }
}

/** Merges the index, which leaves out deleted entries, until `end`. Returns whether none are left. */
function eraseDeletedText(end: number): boolean {
  const mark = { mark: deletedTextMark };
  const isPending = prepared('SELECT 1 FROM messages_fts_outdated WHERE row_id = $mark');
  if (!isPending.get(mark)) return true;
  const countChanges = prepared<{ count: number }>('SELECT total_changes() AS count');
  const merge = prepared(`INSERT INTO messages_fts (messages_fts, rank) VALUES ('merge', $pages)`);
  for (;;) {
    const before = countChanges.get({})!.count;
    // A negative number also merges parts that are large already.
    overwriting(() => writeTransaction(() => merge.run({ pages: -mergePages })));
    // SQLite counts one change even if there was nothing to merge.
    if (countChanges.get({})!.count - before < 2) break;
    if (performance.now() > end) return false;
  }
  prepared('DELETE FROM messages_fts_outdated WHERE row_id = $mark').run(mark);
  writeBackLog();
  return true;
}

/** Lists the index's terms with the prefix, or returns undefined if there are more than a query should name. */
export function findIndexTerms(prefix: string): string[] | undefined {
  getDatabase().$client.exec(
    'CREATE VIRTUAL TABLE IF NOT EXISTS temp.message_terms USING fts5vocab(main, messages_fts, instance)',
  );
  // The table has a row for each occurrence, so each step jumps past the term that it has found.
  const next = prepared<{ term: string }>(
    'SELECT term FROM temp.message_terms WHERE term >= $from LIMIT 1',
  );
  const terms: string[] = [];
  let from = prefix;
  for (;;) {
    const term = next.get({ from })?.term;
    if (!term?.startsWith(prefix)) return terms;
    if (terms.length === maxQueryTerms) return undefined;
    terms.push(term);
    from = `${term}\u0001`;
  }
}

/** Keeps the index up to date in the background, in short steps. */
export function startMessageIndexing(): Dispose {
  let timer: NodeJS.Timeout;
  const wait = (milliseconds: number): void => {
    timer = setTimeout(step, milliseconds).unref();
  };
  const step = (): void => {
    try {
      const isDone = !isDatabaseOpen() || indexPendingMessages(stepMs);
      wait(isDone ? checkIntervalMs : pauseMs);
    } catch (error) {
      reportDatabaseFailure(error);
      log.error('Failed to index messages', error);
      wait(60_000);
    }
  };
  wait(2000);
  return () => clearTimeout(timer);
}

/** Indexes one batch. Returns whether nothing is left. */
function indexBatch(end: number): boolean {
  const pending = prepared<{ rowId: number; isNew: 0 | 1 }>(
    `SELECT * FROM (SELECT row_id AS rowId, 0 AS isNew FROM messages_fts_outdated
       WHERE row_id > ${deletedTextMark} ORDER BY row_id LIMIT ${batchRows})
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
  // SQLite reuses the highest row id after a deletion, so the progress mark must not stay above the last row.
  prepared(
    `UPDATE messages_fts_progress SET indexed_row_id = min(
       max(indexed_row_id, $lastNew), (SELECT coalesce(max(row_id), 0) FROM messages))`,
  ).run({ lastNew });
  return count === pending.length && pending.length < batchRows;
}

function indexMessage(rowId: number): void {
  const row = prepared<{ text: string | null }>(
    'SELECT searchable_text AS text FROM messages WHERE row_id = $rowId',
  ).get({ rowId });
  const text = row?.text || joinWords(readSearchablePieces(rowId));
  if (text) {
    prepared(
      'INSERT OR REPLACE INTO messages_fts (rowid, searchable_text) VALUES ($rowId, $terms)',
    ).run({ rowId, terms: toIndexedText(text) });
  } else {
    prepared('DELETE FROM messages_fts WHERE rowid = $rowId').run({ rowId });
  }
}

/**
 * Joins the words of a long text, leaving out most repetitions. A search asks only whether a message contains each of its
 * words, and SQLite would need several times the memory of the whole text.
 */
function joinWords(pieces: Iterable<string>): string {
  const groups: string[] = [];
  let words = new Set<string>();
  const endGroup = (): void => {
    groups.push([...words].join(' '));
    words = new Set();
  };
  for (const piece of pieces) {
    for (const word of piece.split(/\s+/)) words.add(word);
    if (words.size > maxDistinctWords) endGroup();
  }
  endGroup();
  return groups.join(' ').trim();
}
