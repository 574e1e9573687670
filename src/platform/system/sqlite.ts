import { createRequire } from 'node:module';
import type BetterSqlite from 'better-sqlite3';
import { sqlitePackage } from './sqlite-package.ts';

const Database = createRequire(import.meta.url)(sqlitePackage) as typeof BetterSqlite;
// Gives the types their usual names beside the class, such as `Database.Statement`.
declare namespace Database {
  type Database = BetterSqlite.Database;
  type RunResult = BetterSqlite.RunResult;
  type SqliteError = BetterSqlite.SqliteError;
  type Statement<
    BindParameters extends unknown[] | {} = unknown[],
    Result = unknown,
  > = BetterSqlite.Statement<BindParameters, Result>;
}
export default Database;
