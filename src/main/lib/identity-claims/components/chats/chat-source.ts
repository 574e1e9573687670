import type Database from 'better-sqlite3';
import { validateChatClaim } from '#main/lib/data/chats/chat-claim.ts';
import {
  BatchRowReader,
  keysetSource,
} from '#main/lib/system/batch-processing/batch-row-reader.ts';
import { ClaimedTable, type ClaimRow } from '../claimed-table.ts';
import { historyTables, validateChatHistoryRows } from './history-rows.ts';
import { mergeLegacySubChatMessages } from './legacy-messages.ts';

/** The tables with what belongs to a chat, parents first. */
export const recordTables = [
  'sub_chats',
  'messages',
  'agent_turn_inputs',
  ...historyTables,
  'desktop_unread_state',
] as const;

export type RecordTable = (typeof recordTables)[number];

/** A row that comes along with a chat. */
export interface ChatRecord {
  table: RecordTable;
  row: ClaimRow;
}

const rowsPerQuery = 500;
const batchLimits = { maxWorkspaceBytes: 4 * 1024 * 1024, allowOversizedItem: true };

/** Reads chats with everything that belongs to them, in the form that the tables have today. */
export class ChatSource {
  readonly chats: ClaimedTable;
  readonly tables: Readonly<Record<RecordTable, ClaimedTable>>;
  readonly #source: Database.Database;
  readonly #reader: BatchRowReader;

  constructor(source: Database.Database, target: Database.Database, assertCurrent: () => void) {
    this.#source = source;
    this.#reader = new BatchRowReader(assertCurrent, batchLimits);
    // Triggers keep the time of the last round.
    this.chats = new ClaimedTable('chats', source, target, {
      omit: ['last_round_started_at'],
    });
    const tables = recordTables.map((name) => [
      name,
      new ClaimedTable(name, source, target, { omit: ['row_id'] }),
    ]);
    this.tables = Object.fromEntries(tables) as typeof this.tables;
  }

  /** Returns those of the chats that exist, in the order of their ids. */
  readChats(chatIds: Iterable<string>): ClaimRow[] {
    const ids = JSON.stringify([...chatIds]);
    const rows = this.chats.read('WHERE id IN (SELECT value FROM json_each(?)) ORDER BY id', ids);
    return this.#validate('chats', this.chats, rows);
  }

  /** Yields everything that belongs to a chat, with conversations before their messages. */
  *readRecords(chatId: unknown): Generator<ChatRecord, void> {
    const { tables } = this;
    const subChats = tables.sub_chats.read('WHERE chat_id = ? ORDER BY id', chatId);
    for (const subChat of this.#validate('sub_chats', tables.sub_chats, subChats)) {
      const legacy = this.#readLegacyMessages(subChat);
      yield { table: 'sub_chats', row: { ...subChat, messages: '[]' } };
      for (const row of legacy) yield { table: 'messages', row };
      for (const row of this.#readMessages(subChat.id)) yield { table: 'messages', row };
      yield* this.#readOthers(String(subChat.id));
    }
    const unread = tables.desktop_unread_state.read('WHERE chat_id = ? ORDER BY key', chatId);
    for (const row of unread) yield { table: 'desktop_unread_state', row };
  }

  *#readOthers(subChatId: string): Generator<ChatRecord, void> {
    const { tables } = this;
    const read = (table: ClaimedTable): ClaimRow[] =>
      table.read('WHERE sub_chat_id = ? ORDER BY id', subChatId);
    const inputs = read(tables.agent_turn_inputs);
    for (const row of this.#validate('agent_turn_inputs', tables.agent_turn_inputs, inputs)) {
      yield { table: 'agent_turn_inputs', row };
    }
    for (const table of historyTables) {
      const rows = read(tables[table]).map((row) => ({ table, row, subChatId }));
      const { columns } = tables[table];
      for (const row of validateChatHistoryRows(rows, columns)) yield { table, row };
    }
  }

  #readMessages(subChatId: unknown): Generator<ClaimRow, void> {
    const { messages } = this.tables;
    const beyond = 'sub_chat_id = ? AND sequence > ?';
    return this.#reader.read(() => {
      const select = `SELECT sequence AS key, octet_length(parts) AS bytes FROM messages
        WHERE ${beyond} ORDER BY sequence LIMIT ${rowsPerQuery}`;
      const sizes = messages.exists
        ? this.#source.prepare<[unknown, unknown], { key: number; bytes: number }>(select)
        : undefined;
      return keysetSource({
        readSizes: (after) => sizes?.all(subChatId, after ?? -1) ?? [],
        readRows: (after, last) =>
          this.#validate(
            'messages',
            messages,
            messages.read(
              `WHERE ${beyond} AND sequence <= ? ORDER BY sequence`,
              subChatId,
              after ?? -1,
              last,
            ),
          ),
      });
    });
  }

  /** Returns the messages that still have the form of early versions. */
  #readLegacyMessages(subChat: ClaimRow): ClaimRow[] {
    const rows = this.tables.messages.exists
      ? (this.#source
          .prepare('SELECT message_id AS id, sequence FROM messages WHERE sub_chat_id = ?')
          .all(subChat.id) as { id: string; sequence: number }[])
      : [];
    return mergeLegacySubChatMessages(subChat, {
      ids: new Set(rows.map(({ id }) => id)),
      sequences: new Set(rows.map(({ sequence }) => sequence)),
    });
  }

  #validate(name: string, { columns }: ClaimedTable, rows: readonly ClaimRow[]): ClaimRow[] {
    const tables = { [name]: { allowed: columns, inPlace: ['id'] } };
    return validateChatClaim({ [name]: rows }, { tables })[name]!;
  }
}
