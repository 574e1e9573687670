import { jsonStringChunks } from '#shared/json.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { listSearchableTexts } from '#shared/messages/searchable-text.ts';
import { prepared } from '../db/database.ts';

// This file owns how the texts of a message are stored: a short one in its row, a long one in `message_pieces`. SQL that
// reads them uses the expressions below instead of the columns `parts` and `searchable_text`.

type Field = 'parts' | 'searchable_text';

const pieceLength = 32 * 1024;
/** A text of more pieces leaves the row. Rewriting a shorter one with each save costs little. */
const maxPiecesInRow = 32;
/** A cut may move back this far, so that it does not divide a word. */
const maxWordLength = 200;

/** What the row holds while the text is in pieces. */
const emptyText: Record<Field, string> = { parts: '[]', searchable_text: '' };

/** Reads a column, or computes `aggregate` over the pieces if the row holds no text. */
function contentSql(field: Field, table: string, column: string, aggregate: string): string {
  return `iif(octet_length(${table}.${field}) > ${emptyText[field].length}, ${column}, coalesce(
    (SELECT ${aggregate} FROM (SELECT text FROM message_pieces
     WHERE message_row_id = ${table}.row_id AND field = '${field}' ORDER BY number)), ${column}))`;
}

function textSql(field: Field, table: string): string {
  return contentSql(field, table, `${table}.${field}`, `group_concat(text, '')`);
}

function bytesSql(field: Field): string {
  // `octet_length` reads only the stored length of a text, not its content.
  const column = `coalesce(octet_length(messages.${field}), 0)`;
  return contentSql(field, 'messages', column, 'sum(octet_length(text))');
}

/** SQL for the whole JSON list of a message's parts. */
export const partsSql = textSql('parts', 'messages');
export const partsBytesSql = bytesSql('parts');
export const searchableBytesSql = bytesSql('searchable_text');

/** Returns SQL that is false for a long message without the word. Unlike parsing it, this needs no memory. */
export function mayHaveWordSql(word: string): string {
  return `(octet_length(messages.parts) > ${emptyText.parts.length} OR EXISTS
    (SELECT 1 FROM message_pieces
     WHERE message_row_id = messages.row_id AND field = 'parts' AND instr(text, '${word}') > 0))`;
}

/** SQL that is false for a long message without tool calls. */
export const mayHaveToolsSql = mayHaveWordSql('tool-');

/** Returns SQL for the whole text that a search looks through. */
export function searchableTextSql(table = 'messages'): string {
  return textSql('searchable_text', table);
}

/** A text that is ready to be stored. */
interface Content {
  /** The value of the column in the message's row. */
  column: string;
  pieces: Iterable<string>;
}

export interface MessageContent {
  parts: Content;
  searchableText: Content;
}

/** Prepares parts for storage. The result can be stored once. */
export function toMessageContent(parts: readonly MessagePart[]): MessageContent {
  return {
    parts: toContent('parts', toJson(parts)),
    searchableText: toContent('searchable_text', withLineBreaks(listSearchableTexts(parts))),
  };
}

/** Prepares texts that are stored as they are, for example those of a copied message. */
export function toUnchangedContent(parts: string, searchableText: string): MessageContent {
  return {
    parts: toContent('parts', [parts]),
    searchableText: toContent('searchable_text', [searchableText]),
  };
}

/** Stores what the message's row has no room for. Only pieces that have changed are written. */
export function storePieces(rowId: number, { parts, searchableText }: MessageContent): void {
  putPieces(rowId, 'parts', parts.pieces);
  if (!putPieces(rowId, 'searchable_text', searchableText.pieces)) return;
  // Triggers do this for a text in the row.
  prepared('INSERT OR IGNORE INTO messages_fts_outdated VALUES ($rowId)').run({ rowId });
}

/** Yields the pieces of a searchable text that has left the row. */
export function* readSearchablePieces(rowId: number): Generator<string> {
  const pieces = prepared<{ text: string }>(
    `SELECT text FROM message_pieces
     WHERE message_row_id = $rowId AND field = 'searchable_text' ORDER BY number`,
  );
  for (const { text } of pieces.iterate({ rowId })) yield text;
}

/** Gives a message the same pieces as another one. Returns whether there are any. */
export function copyPieces(fromRowId: number, toRowId: number): boolean {
  const { changes } = prepared(
    `INSERT INTO message_pieces (message_row_id, field, number, text)
     SELECT $toRowId, field, number, text FROM message_pieces WHERE message_row_id = $fromRowId`,
  ).run({ fromRowId, toRowId });
  return changes > 0;
}

/** Lists the messages of a conversation whose parts are in pieces. */
export function listMessagesInPieces(subChatId: string): number[] {
  return prepared<{ rowId: number }>(
    `SELECT row_id AS rowId FROM messages WHERE sub_chat_id = $subChatId AND EXISTS
       (SELECT 1 FROM message_pieces WHERE message_row_id = row_id AND field = 'parts')`,
  )
    .all({ subChatId })
    .map(({ rowId }) => rowId);
}

/** Replaces literal texts in parts that are in pieces, because a match can be cut in two. Returns whether there were any. */
export function replaceInPieces(
  rowId: number,
  pairs: readonly (readonly [from: string, to: string])[],
): boolean {
  const { json } = prepared<{ json: string }>(
    `SELECT ${partsSql} AS json FROM messages WHERE row_id = $rowId`,
  ).get({ rowId })!;
  const replaced = pairs.reduce((text, [from, to]) => text.replaceAll(from, () => to), json);
  if (replaced === json) return false;
  const { column, pieces } = toContent('parts', [replaced]);
  prepared('UPDATE messages SET parts = $column WHERE row_id = $rowId').run({ rowId, column });
  putPieces(rowId, 'parts', pieces);
  return true;
}

/** Returns whether the pieces differed from the stored ones. */
function putPieces(rowId: number, field: Field, pieces: Iterable<string>): boolean {
  const put = prepared(
    `INSERT INTO message_pieces (message_row_id, field, number, text)
     VALUES ($rowId, $field, $number, $text)
     ON CONFLICT DO UPDATE SET text = excluded.text WHERE text <> excluded.text`,
  );
  let number = 0;
  let changes = 0;
  for (const text of pieces) {
    changes += put.run({ rowId, field, number, text }).changes;
    number += 1;
  }
  changes += prepared(
    `DELETE FROM message_pieces
     WHERE message_row_id = $rowId AND field = $field AND number >= $number`,
  ).run({ rowId, field, number }).changes;
  return changes > 0;
}

function toContent(field: Field, chunks: Iterable<string>): Content {
  const pieces = cut(chunks);
  const first: string[] = [];
  while (first.length <= maxPiecesInRow) {
    const { value, done } = pieces.next();
    if (done) return { column: first.join(''), pieces: [] };
    first.push(value);
  }
  return { column: emptyText[field], pieces: concat(first, pieces) };
}

function* concat(first: readonly string[], rest: Iterable<string>): Generator<string> {
  yield* first;
  yield* rest;
}

/** Cuts a text into pieces. Where it only grows at its end, the earlier pieces stay the same. */
function* cut(chunks: Iterable<string>): Generator<string, undefined> {
  let rest = '';
  for (const chunk of chunks) {
    rest += chunk;
    let start = 0;
    while (rest.length - start > pieceLength) {
      const end = findCut(rest, start + pieceLength);
      yield rest.slice(start, end);
      start = end;
    }
    rest = rest.slice(start);
  }
  if (rest !== '') yield rest;
}

/** The search index takes each piece by itself, so a word should not begin in one and end in the next. */
function findCut(text: string, end: number): number {
  let position = end;
  while (end - position < maxWordLength && /[\p{L}\p{M}]/u.test(text.charAt(position - 1))) {
    position -= 1;
  }
  if (end - position === maxWordLength) position = end;
  // SQLite would store the halves of a surrogate pair as two unknown characters.
  const isInPair = /^[\ud800-\udbff][\udc00-\udfff]$/.test(text.slice(position - 1, position + 1));
  return isInPair ? position - 1 : position;
}

/** Serialises parts like `JSON.stringify`, but a long text in steps. Its other fields follow it, because it grows. */
function* toJson(parts: readonly MessagePart[]): Generator<string> {
  let separator = '[';
  for (const part of parts) {
    yield separator;
    separator = ',';
    if (part.type !== 'text' || part.text.length <= pieceLength) {
      yield JSON.stringify(part);
      continue;
    }
    const { text, ...fields } = part;
    yield '{"text":';
    yield* jsonStringChunks(text);
    yield `,${JSON.stringify(fields).slice(1)}`;
  }
  yield separator === '[' ? '[]' : ']';
}

function* withLineBreaks(texts: readonly string[]): Generator<string> {
  for (const [index, text] of texts.entries()) {
    if (index > 0) yield '\n';
    yield text;
  }
}
