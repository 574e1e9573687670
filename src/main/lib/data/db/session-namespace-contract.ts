import { isDeepStrictEqual } from 'node:util';
import type Database from 'better-sqlite3';
import { CodedError } from '#shared/errors.ts';
import { tableContract } from './table-contract.ts';

interface RequiredIndex {
  table: string;
  name: string;
  columns: readonly string[];
  /** One flag for each column. */
  descending: readonly boolean[];
}

/** The columns and indexes that keep the rows of different app modes apart. */
interface SessionNamespaceContract {
  tables: readonly string[];
  indexes: readonly RequiredIndex[];
}

const SESSION_NAMESPACE_INDEXES: readonly RequiredIndex[] = [
  {
    table: 'chats',
    name: 'chats_owner',
    columns: ['identity_key', 'session_namespace'],
    descending: [false, false],
  },
  {
    table: 'local_projects',
    name: 'local_projects_owner',
    columns: ['identity_key', 'session_namespace', 'created_at'],
    descending: [false, false, false],
  },
];

export const sessionNamespaceContract: SessionNamespaceContract = {
  tables: ['chats', 'local_projects'],
  indexes: SESSION_NAMESPACE_INDEXES,
};

/** Throws `SESSION_NAMESPACE_SCHEMA_INVALID`, naming the first table or index that breaks the contract. */
export function assertContract(
  connection: Database.Database,
  contract: SessionNamespaceContract,
): void {
  const invalid =
    contract.tables.find((table) => !hasNamespaceColumn(connection, table)) ??
    contract.indexes.find((index) => !hasExactIndex(connection, index))?.name;
  if (invalid !== undefined) throw schemaError(`SESSION_NAMESPACE_SCHEMA_INVALID: ${invalid}`);
}

/** Checks the result of repairing a migration history. Sort order and collation are not compared. */
export function validateSessionNamespaceSchema(connection: Database.Database): void {
  const table = sessionNamespaceContract.tables.find(
    (name) => !hasNamespaceColumn(connection, name),
  );
  if (table) throw schemaError(`Session namespace history repair: invalid column in ${table}`);
  for (const index of SESSION_NAMESPACE_INDEXES) {
    const columns = readKeyColumns(connection, index)?.map(({ name }) => name);
    if (!isDeepStrictEqual(columns, index.columns)) {
      throw schemaError(`Session namespace history repair: invalid index ${index.name}`);
    }
  }
}

function hasNamespaceColumn(connection: Database.Database, table: string): boolean {
  const column = tableContract(connection, table).columns.find(
    ({ name }) => name === 'session_namespace',
  );
  return column?.type === 'TEXT' && column.notnull === 1 && column.dflt_value === "'standard'";
}

function hasExactIndex(connection: Database.Database, index: RequiredIndex): boolean {
  const actual = readKeyColumns(connection, index)?.map(({ name, desc, coll }) => [
    name,
    desc === 1,
    coll,
  ]);
  const expected = index.columns.map((name, position) => [
    name,
    index.descending[position],
    'BINARY',
  ]);
  return isDeepStrictEqual(actual, expected);
}

/** Returns undefined if the index is missing, unique or partial. */
function readKeyColumns(connection: Database.Database, { table, name }: RequiredIndex) {
  const index = tableContract(connection, table).indexes.find((found) => found.name === name);
  if (!index || index.unique || index.partial) return undefined;
  return index.keys.filter(({ key }) => key === 1);
}

function schemaError(message: string): CodedError {
  return new CodedError('SESSION_NAMESPACE_SCHEMA_INVALID', { message });
}
