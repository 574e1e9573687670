import { setImmediate } from 'node:timers/promises';
import type Database from 'better-sqlite3';
import { isRecord, parseJson } from '#shared/json.ts';
import {
  assertTaskImportConversationBudget,
  type ConversationFootprint,
} from '../foreign-data/conversation-budget.ts';
import type { ConversationRecord } from '../foreign-data/messages.ts';
import { listColumns, readTime } from '../foreign-data/read-rows.ts';
import { MARLO_DELIVERED_FILE_PATTERN } from './marlo-format.ts';

interface MessageRow {
  role: unknown;
  createdAt: unknown;
  /** A JSON list of objects with a text. */
  contents: string | null;
}

interface IndexedRow extends MessageRow {
  seq: unknown;
  message: unknown;
}

const rowsPerStep = 200;
/** The messages of a session in their order, by the index that the snapshot has. */
const messagesOfSession = `FROM import_messages AS place
  CROSS JOIN spark_session_message AS message ON message.rowid = place.message WHERE place.session_id = ?`;

/** Reads the conversations in a snapshot of Marlo's database. */
export class MarloMessages {
  readonly #measure: Database.Statement<[string], ConversationFootprint>;
  readonly #read: Database.Statement<[string, unknown, unknown], IndexedRow>;
  readonly #readResults: Database.Statement<[string], string>;
  /** Reads what older versions have stored: only the texts that were shown. */
  readonly #readVisible: Database.Statement<[string], MessageRow> | undefined;

  constructor(database: Database.Database) {
    this.#measure = database.prepare(
      `SELECT count(*) AS itemCount, coalesce(sum(bytes), 0) AS sourceBytes,
        coalesce(max(bytes), 0) AS largestItemBytes FROM import_messages WHERE session_id = ?`,
    );
    this.#read = database.prepare(
      `SELECT place.seq, place.message, role, created_at AS createdAt, contents ${messagesOfSession}
        AND (place.seq, place.message) > (?, ?) ORDER BY place.seq, place.message LIMIT ${rowsPerStep}`,
    );
    this.#readResults = database
      .prepare<[string], string>(
        `SELECT tool_results ${messagesOfSession} AND octet_length(tool_results) > 2
          ORDER BY place.seq, place.message`,
      )
      .pluck();
    const older = listColumns(database, 'spark_agui_message');
    if (older.length === 0) return;
    const isVisible = older.includes('invisible') ? 'AND coalesce(invisible, 0) = 0' : '';
    this.#readVisible = database.prepare(
      `SELECT role, timestamp AS createdAt, json_array(json_object('text', content)) AS contents
        FROM spark_agui_message WHERE conversation_id = ? AND trim(content) <> '' ${isVisible}
        ORDER BY timestamp, id`,
    );
  }

  /**
   * Returns the messages with text. Throws a `TaskImportConversationBudgetExceededError`, without reading any, if the
   * conversation is too large.
   */
  async readMessages(sessionId: string): Promise<ConversationRecord[]> {
    const footprint = this.#measure.get(sessionId)!;
    assertTaskImportConversationBudget(footprint);
    if (footprint.itemCount === 0) {
      return this.#readVisible?.all(sessionId).flatMap(toRecord) ?? [];
    }
    const records: ConversationRecord[] = [];
    let last: Pick<IndexedRow, 'seq' | 'message'> = { seq: Number.MIN_SAFE_INTEGER, message: 0 };
    for (;;) {
      const rows = this.#read.all(sessionId, last.seq, last.message);
      for (const row of rows) records.push(...toRecord(row));
      if (rows.length < rowsPerStep) return records;
      last = rows.at(-1)!;
      await setImmediate();
    }
  }

  /** Returns the files that tools have handed over to the user in a session, each once. */
  collectMarloDeliveredFilePaths(sessionId: string): string[] {
    const results = this.#readResults.all(sessionId).flatMap(readList);
    const paths = results.flatMap(({ content }) => {
      const found =
        typeof content === 'string' ? content.matchAll(MARLO_DELIVERED_FILE_PATTERN) : [];
      return Array.from(found, ([, file = '']) => file.trim());
    });
    return [...new Set(paths)].filter((file) => file !== '');
  }
}

/** Returns nothing for a message without text, such as that of a tool. */
function toRecord({ role, createdAt, contents }: MessageRow): ConversationRecord[] {
  if (role !== 'user' && role !== 'assistant') return [];
  const text = readList(contents)
    .flatMap((part) => (typeof part.text === 'string' && part.text.trim() !== '' ? part.text : []))
    .join('\n\n');
  return text === '' ? [] : [{ role, text, timestamp: readTime(createdAt) ?? 0 }];
}

/** Returns the objects in a JSON list, and none if the text is damaged. */
function readList(json: string | null): Record<string, unknown>[] {
  const list = parseJson(json ?? '');
  return Array.isArray(list) ? list.filter(isRecord) : [];
}
