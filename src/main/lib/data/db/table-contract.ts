import type Database from 'better-sqlite3';

interface ColumnContract {
  name: string;
  /** The declared SQL type, in upper case. */
  type: string;
  notnull: number;
  dflt_value: string | null;
  pk: number;
  hidden: number;
}

interface IndexContract {
  name: string;
  unique: number;
  origin: string;
  partial: number;
  /** `key` is 0 for the auxiliary columns that SQLite appends. */
  keys: { name: string | null; desc: number; coll: string; key: number }[];
}

/** What SQLite reports about a table, in a form that can be compared between databases. */
interface TableContract {
  /** The CREATE statement; undefined when the table does not exist. */
  definition: string | undefined;
  columns: ColumnContract[];
  foreignKeys: Record<'table' | 'from' | 'to' | 'on_update' | 'on_delete' | 'match', string>[];
  indexes: IndexContract[];
}

export function tableContract(connection: Database.Database, tableName: string): TableContract {
  const all = <Row>(query: string, name: string) =>
    connection.prepare<[string], Row>(query).all(name);
  const [table] = all<{ sql: string }>(
    `SELECT sql FROM sqlite_schema WHERE type = 'table' AND name = ?`,
    tableName,
  );
  const indexes = all<Omit<IndexContract, 'keys'>>(
    'SELECT name, "unique", origin, partial FROM pragma_index_list(?) ORDER BY name',
    tableName,
  );
  return {
    definition: table?.sql.replaceAll('\r\n', '\n').trim(),
    columns: all(
      `SELECT name, upper(type) AS type, "notnull", dflt_value, pk, hidden
       FROM pragma_table_xinfo(?) ORDER BY cid`,
      tableName,
    ),
    foreignKeys: all(
      `SELECT "table", "from", "to", on_update, on_delete, "match"
       FROM pragma_foreign_key_list(?) ORDER BY id, seq`,
      tableName,
    ),
    indexes: indexes.map((index) => ({
      ...index,
      keys: all(
        'SELECT name, "desc", coll, key FROM pragma_index_xinfo(?) ORDER BY seqno',
        index.name,
      ),
    })),
  };
}

export function hasTable(connection: Database.Database, tableName: string): boolean {
  const find = connection.prepare(`SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?`);
  return find.get(tableName) !== undefined;
}

export function hasColumn(
  connection: Database.Database,
  tableName: string,
  column: string,
): boolean {
  const find = connection.prepare('SELECT 1 FROM pragma_table_xinfo(?) WHERE name = ?');
  return find.get(tableName, column) !== undefined;
}
