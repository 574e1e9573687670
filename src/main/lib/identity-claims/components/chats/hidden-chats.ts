import { setImmediate } from 'node:timers/promises';
import { and, isNotNull, isNull, sql } from 'drizzle-orm';
import { asIncomplete, isIncomplete } from '#main/lib/data/chats/incomplete-chats.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { type AppDatabase, withDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { rawMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import {
  type CopiedMessage,
  insertCopiedMessage,
} from '#main/lib/data/messages/copied-messages.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { parseJson } from '#shared/json.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { extractSearchableTextFromParts } from '#shared/messages/searchable-text.ts';
import type { ClaimedTable, ClaimRow } from '../claimed-table.ts';
import type { Pacer } from '../paced-check.ts';
import { type ChatRecord, ChatSource, recordTables, type RecordTable } from './chat-source.ts';
import type { ClaimedChat } from './claimed-chats.ts';

const maxBatchRows = 50;
/** The write takes about as long as the preparation. */
const maxPreparationMs = 4;

/**
 * Writes chats in small transactions, between which windows can work. They have no owner before `publishChats`, so nobody sees
 * them, and are marked as incomplete, so that `removeHiddenChats` finds those of a killed process.
 */
export class HiddenChats {
  readonly #database: AppDatabase;
  readonly #source: ChatSource;
  readonly #written: ChatSource;
  readonly #pacer: Pacer;
  readonly #insert: Readonly<Record<RecordTable, (row: ClaimRow) => void>>;
  /** The digests of what was written, by chat. */
  readonly #digests = new Map<string, string>();

  constructor(database: AppDatabase, source: ChatSource, pacer: Pacer) {
    const { $client } = database;
    this.#database = database;
    this.#source = source;
    this.#written = new ChatSource($client, $client, pacer.assertCurrent);
    this.#pacer = pacer;
    const inserts = recordTables.map((name) => [name, source.tables[name].insertInto($client)]);
    this.#insert = {
      ...(Object.fromEntries(inserts) as Record<RecordTable, (row: ClaimRow) => void>),
      messages: (row) => insertCopiedMessage(row as unknown as CopiedMessage),
    };
  }

  async write(chat: ClaimedChat): Promise<void> {
    this.#insertChat(chat);
    const digests: string[] = [];
    let batch: ChatRecord[] = [];
    let batchEnd = performance.now() + maxPreparationMs;
    const flush = async (): Promise<void> => {
      this.#transaction(() => {
        for (const { table, row } of batch) this.#insert[table](row);
      });
      batch = [];
      await this.#pacer.pause();
      batchEnd = performance.now() + maxPreparationMs;
    };
    for (const record of this.#source.readRecords(chat.id)) {
      const converted = withSearchableText({ ...record, row: chat.convert(record) });
      digests.push(this.#digestOf(converted));
      batch.push(converted);
      if (batch.length >= maxBatchRows || performance.now() > batchEnd) await flush();
    }
    await flush();
    this.#digests.set(chat.id, combine(digests));
  }

  /** Reads the chat again. Throws `CLAIM_TARGET_CHANGED` if it is not what was written. */
  async verify({ id }: ClaimedChat): Promise<void> {
    const digests: string[] = [];
    for (const record of this.#written.readRecords(id)) {
      if (this.#pacer.isDue) await this.#pacer.pause();
      digests.push(this.#digestOf(record));
    }
    if (combine(digests) !== this.#digests.get(id)) {
      throw new IdentityClaimError('CLAIM_TARGET_CHANGED');
    }
  }

  #insertChat({ row }: ClaimedChat): void {
    const { ext, deletedAt } = asIncomplete();
    // The projects are written when the claim is published.
    const hidden = {
      ...row,
      identity_key: null,
      ext,
      deleted_at: Math.floor(deletedAt.getTime() / 1000),
      project_id: null,
      local_project_id: null,
    };
    const insert = this.#source.chats.insertInto(this.#database.$client);
    rawMetadataWrite(this.#database, 'chats', () => {
      insert(hidden);
      return readChats(this.#database, [row]);
    });
  }

  #transaction(work: () => void): void {
    writeTransaction(() => withDatabase(this.#database, work), this.#database);
  }

  #digestOf({ table, row }: ChatRecord): string {
    const { columns } = this.#source.tables[table];
    return sha256Hex(JSON.stringify([table, columns.map((column) => row[column] ?? null)]));
  }
}

/** Removes the chats that were never published. */
export async function removeHiddenChats(database: AppDatabase): Promise<void> {
  const isHidden = and(isNull(chats.identityKey), isNotNull(chats.deletedAt), isIncomplete());
  const remove = database.$client.prepare('DELETE FROM chats WHERE id = ?');
  for (const { id } of database.select({ id: chats.id }).from(chats).where(isHidden).all()) {
    rawMetadataWrite(database, 'chats', () => {
      remove.run(id);
      return [{ id }];
    });
    await setImmediate();
  }
}

/** Shows the chats to their owner. Call it in the transaction that publishes the claim. */
export function publishChats(
  database: AppDatabase,
  table: ClaimedTable,
  rows: readonly ClaimRow[],
): void {
  const update = table.updateIn(database.$client);
  rawMetadataWrite(database, 'chats', () => {
    for (const row of rows) update(row);
    return readChats(database, rows);
  });
}

function readChats(database: AppDatabase, rows: readonly ClaimRow[]) {
  const ids = JSON.stringify(rows.map(({ id }) => id));
  const isOne = sql`${chats.id} IN (SELECT value FROM json_each(${ids}))`;
  return database.select().from(chats).where(isOne).all();
}

/** Rows are read in another order than they were written in. */
function combine(digests: readonly string[]): string {
  return sha256Hex(digests.toSorted().join());
}

/** Early versions had no searchable texts. */
function withSearchableText({ table, row }: ChatRecord): ChatRecord {
  if (table !== 'messages' || typeof row.searchable_text === 'string') return { table, row };
  const parts = (parseJson(String(row.parts)) ?? []) as MessagePart[];
  return { table, row: { ...row, searchable_text: extractSearchableTextFromParts(parts) } };
}
