import Database from '#platform/system/sqlite.ts';
import type { MigrationMeta } from 'drizzle-orm/migrator';
import { applyMigrations } from '#main/lib/data/db/migrations.ts';
import { tableContract } from '#main/lib/data/db/table-contract.ts';

/** Tables that no `schema.ts` describes: SQLite's own, the migration ledger and the search index. */
const handWrittenTable = /^(?:sqlite_|__drizzle_|messages_fts)/;

/** Builds one database from the schema and one from the migrations, and describes how they differ. */
export function findMigrationProblems(
  schemaStatements: readonly string[],
  migrations: readonly MigrationMeta[],
): string[] {
  const fromSchema = new Database(':memory:');
  const migrated = new Database(':memory:');
  try {
    fromSchema.exec(schemaStatements.join('\n'));
    applyMigrations(migrated, migrations);
    const expected = describeTables(fromSchema);
    const actual = describeTables(migrated);
    return [
      ...without(expected, actual).map((line) => `Only in the schema: ${line}`),
      ...without(actual, expected).map((line) => `Only in the migrations: ${line}`),
      ...findLostTriggers(migrated, migrations).map(
        (name) => `Dropped by a table rebuild: trigger ${name}`,
      ),
    ];
  } finally {
    fromSchema.close();
    migrated.close();
  }
}

/** Returns one line per column, foreign key and index. Column order is ignored, because ALTER TABLE appends. */
function describeTables(connection: Database.Database): string[] {
  const definitionOf = connection
    .prepare<[string], string>('SELECT sql FROM sqlite_schema WHERE name = ?')
    .pluck();
  const tables = listNames(connection, 'table').filter((name) => !handWrittenTable.test(name));
  return tables.flatMap((table) => {
    const { columns, foreignKeys, indexes } = tableContract(connection, table);
    // Only the statement of a partial index shows its condition.
    const conditions = indexes
      .filter(({ partial }) => partial)
      .map(({ name }) => definitionOf.get(name));
    return [...columns, ...foreignKeys, ...indexes, ...conditions].map(
      (item) => `${table} ${JSON.stringify(item)}`,
    );
  });
}

/** Returns the triggers that a migration created and none dropped on purpose, but that no longer exist. */
function findLostTriggers(
  connection: Database.Database,
  migrations: readonly MigrationMeta[],
): string[] {
  const script = migrations.flatMap(({ sql }) => sql).join('\n');
  const statements = script.matchAll(/\b(CREATE|DROP) TRIGGER (?:IF (?:NOT )?EXISTS )?\W?(\w+)/gi);
  const expected = new Set<string>();
  for (const [, verb, name] of statements) {
    if (verb!.toUpperCase() === 'CREATE') expected.add(name!);
    else expected.delete(name!);
  }
  return without([...expected], listNames(connection, 'trigger'));
}

function listNames(connection: Database.Database, type: 'table' | 'trigger'): string[] {
  return connection
    .prepare<[string], string>('SELECT name FROM sqlite_schema WHERE type = ?')
    .pluck()
    .all(type);
}

function without(items: readonly string[], others: readonly string[]): string[] {
  return items.filter((item) => !others.includes(item));
}
