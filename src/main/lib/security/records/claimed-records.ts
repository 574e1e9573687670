import type Database from 'better-sqlite3';
import {
  BatchRowReader,
  keysetSource,
} from '#main/lib/system/batch-processing/batch-row-reader.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { openSecurityDatabase, securityIdentityDatabasePath } from './security-database.ts';

type Row = Record<string, unknown>;

interface ClaimedRecords {
  /** The records that all accounts shared. */
  source: Database.Database;
  identityKey: string;
  subChatIds: readonly string[];
  assertCurrent: () => void;
}

/** Records refer to their event, so events come first. */
const tables = ['security_events', 'security_approval_records', 'security_protection_records'];
const limits = { maxWorkspaceBytes: 4 * 1024 * 1024, allowOversizedItem: true };
const rowsPerBatch = 500;

/**
 * Copies the records of conversations into the database of the identity that takes these over. What is there already stays,
 * so it can be repeated. Throws `CLAIM_SECURITY_SCHEMA_INVALID` for a database of another form.
 */
export function copySecurityRecords(claimed: ClaimedRecords): void {
  const target = openSecurityDatabase(securityIdentityDatabasePath(claimed.identityKey));
  try {
    target.transaction(() => {
      for (const table of tables) {
        const columns = readColumns(target, table);
        for (const row of readClaimedRows(claimed, table)) {
          const { id, ...values } = row;
          // Only events are known by their id. The others are counted anew.
          const copy: Row = table === tables[0] ? { id, ...values } : values;
          if ('identity_key' in copy) copy.identity_key = claimed.identityKey;
          insert(target, table, copy, columns);
        }
      }
    })();
  } finally {
    target.close();
  }
}

function* readClaimedRows(
  { source, subChatIds, assertCurrent }: ClaimedRecords,
  table: string,
): Generator<Row, void> {
  const columns = readColumns(source, table);
  if (columns.length === 0 || !columns.every((name) => /^[a-z_]+$/.test(name))) {
    throw new IdentityClaimError('CLAIM_SECURITY_SCHEMA_INVALID');
  }
  const bytes = columns.map((name) => `IFNULL(LENGTH(CAST(${name} AS BLOB)), 0) * 6 + 64`);
  const ids = JSON.stringify(subChatIds);
  const condition = `sub_chat_id IN (SELECT value FROM json_each($ids)) AND ($after IS NULL OR id > $after)`;
  const selectSizes = source.prepare<[object], { key: string | number; bytes: number }>(
    `SELECT id AS key, ${bytes.join(' + ')} AS bytes FROM ${table} WHERE ${condition} ORDER BY id LIMIT ${rowsPerBatch}`,
  );
  const selectRows = source.prepare<[object], Row>(
    `SELECT * FROM ${table} WHERE ${condition} AND id <= $last ORDER BY id`,
  );
  yield* new BatchRowReader(assertCurrent, limits).read(() =>
    keysetSource({
      readSizes: (after) => selectSizes.all({ ids, after }),
      readRows: (after, last) => selectRows.all({ ids, after, last }),
    }),
  );
}

function insert(
  target: Database.Database,
  table: string,
  row: Row,
  columns: readonly string[],
): void {
  const names = Object.keys(row).filter((name) => columns.includes(name));
  const values = names.map((name) => `$${name}`);
  target
    .prepare(`INSERT OR IGNORE INTO ${table} (${names.join(', ')}) VALUES (${values.join(', ')})`)
    .run(row);
}

function readColumns(database: Database.Database, table: string): string[] {
  return database
    .prepare<[string], string>('SELECT name FROM pragma_table_info(?)')
    .pluck()
    .all(table) as string[];
}
