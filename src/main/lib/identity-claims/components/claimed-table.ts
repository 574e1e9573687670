import type Database from 'better-sqlite3';
import { partsSql, searchableTextSql } from '#main/lib/data/messages/message-content.ts';
import type { ErrorCode } from '#shared/errors.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';

export type ClaimRow = Readonly<Record<string, unknown>>;

interface Column {
  name: string;
  /** SQL for the value of new rows, or null. */
  defaultSql: string | null;
  isRequired: number;
}

/** How some columns are read, by table and name. Bytes are handled as hexadecimal text. */
const readSql: Readonly<Record<string, string>> = {
  'agent_trajectory_log.payload': 'hex(payload)',
  'messages.parts': partsSql,
  'messages.searchable_text': searchableTextSql(),
};
const writeSql: Readonly<Record<string, string>> = {
  'agent_trajectory_log.payload': 'unhex(@payload)',
};

interface TableOptions {
  /** The columns that the target computes itself. */
  omit?: readonly string[];
  /** The code of the error for a table that lacks a column without a default. */
  missingColumn?: ErrorCode;
}

/**
 * Reads a table of the old database in the form that it has today. An earlier version may have lacked columns, which then
 * have their defaults, or the whole table.
 */
export class ClaimedTable {
  readonly name: string;
  readonly columns: readonly string[];
  readonly #source: Database.Database;
  readonly #select: string | undefined;
  readonly #queries = new Map<string, Database.Statement>();

  constructor(
    name: string,
    source: Database.Database,
    target: Database.Database,
    { omit = [], missingColumn = 'CLAIM_CHAT_SOURCE_INVALID' }: TableOptions = {},
  ) {
    this.name = name;
    this.#source = source;
    const columns = readColumns(target, name).filter((column) => !omit.includes(column.name));
    this.columns = columns.map((column) => column.name);
    const known = new Set(readColumns(source, name).map((column) => column.name));
    if (known.size === 0) return;
    const hasPieces = readColumns(source, 'message_pieces').length > 0;
    const values = columns.map(({ name: column, defaultSql, isRequired }) => {
      const special = name === 'messages' && !hasPieces ? undefined : readSql[`${name}.${column}`];
      if (known.has(column)) return `${special ?? `${name}.${column}`} AS ${column}`;
      if (isRequired && defaultSql === null) {
        throw new IdentityClaimError(missingColumn);
      }
      return `${defaultSql ?? 'NULL'} AS ${column}`;
    });
    this.#select = `SELECT ${values.join(', ')} FROM ${name}`;
  }

  /** Whether the source has the table. */
  get exists(): boolean {
    return this.#select !== undefined;
  }

  /** `rest` is the SQL that follows the table's name. */
  read(rest: string, ...parameters: unknown[]): ClaimRow[] {
    if (this.#select === undefined) return [];
    let query = this.#queries.get(rest);
    if (!query) {
      query = this.#source.prepare(`${this.#select} ${rest}`);
      this.#queries.set(rest, query);
    }
    return query.all(...parameters) as ClaimRow[];
  }

  /** Returns a function that adds a row to the target. */
  insertInto(target: Database.Database, conflict: '' | 'OR IGNORE' = ''): (row: ClaimRow) => void {
    const values = this.columns.map((column) => this.#toSql(column));
    const insert = target.prepare(
      `INSERT ${conflict} INTO ${this.name} (${this.columns.join(', ')}) VALUES (${values.join(', ')})`,
    );
    return (row) => void insert.run(row);
  }

  /** Returns a function that replaces the row with the same id. It throws if there is none. */
  updateIn(target: Database.Database): (row: ClaimRow) => void {
    const columns = this.columns.filter((column) => column !== 'id');
    const values = columns.map((column) => `${column} = ${this.#toSql(column)}`);
    const update = target.prepare(`UPDATE ${this.name} SET ${values.join(', ')} WHERE id = @id`);
    return (row) => {
      if (update.run(row).changes !== 1) throw new IdentityClaimError('CLAIM_TARGET_CHANGED');
    };
  }

  #toSql(column: string): string {
    return writeSql[`${this.name}.${column}`] ?? `@${column}`;
  }
}

function readColumns(database: Database.Database, table: string): Column[] {
  return database
    .prepare(
      `SELECT name, dflt_value AS defaultSql, "notnull" AS isRequired FROM pragma_table_info(?)`,
    )
    .all(table) as Column[];
}
