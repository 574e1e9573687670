import type Database from 'better-sqlite3';
import { drizzle } from 'drizzle-orm/better-sqlite3';
import type { AppDatabase } from './database.ts';

/** Enough for what a turn and the sidebar ask again and again. */
const maxStatements = 200;

/** Creates the query builder of a connection. It keeps its compiled queries, because compiling takes as long as running. */
export function createQueryBuilder(client: Database.Database): AppDatabase {
  const statements = new Map<string, object>();
  const prepare = (query: string): object => {
    const statement = statements.get(query) ?? compileWhenUsed(client, query);
    // The map is in order of use.
    statements.delete(query);
    statements.set(query, statement);
    if (statements.size > maxStatements) statements.delete(statements.keys().next().value!);
    return statement;
  };
  const transaction: typeof client.transaction = (work) => client.transaction(work);
  const builder = drizzle({ client: { prepare, transaction } as unknown as Database.Database });
  return Object.assign(builder, { $client: client });
}

/** A statement returns either objects or arrays until it is told otherwise, so each kind has its own. */
function compileWhenUsed(client: Database.Database, query: string): object {
  let forObjects: Database.Statement<unknown[]> | undefined;
  let forArrays: Database.Statement<unknown[]> | undefined;
  const compile = () => (forObjects ??= client.prepare(query));
  return {
    run: (...values: unknown[]) => compile().run(...values),
    get: (...values: unknown[]) => compile().get(...values),
    all: (...values: unknown[]) => compile().all(...values),
    raw: () => (forArrays ??= client.prepare<unknown[]>(query).raw()),
  };
}
