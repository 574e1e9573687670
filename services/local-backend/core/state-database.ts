import { mkdirSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';

type Values = Readonly<Record<string, string | number | Buffer | null>>;

/** A SQLite database in the state folder, with foreign keys. Several services can keep their tables in the same one. */
export class StateDatabase {
  readonly #database: Database.Database;
  readonly #statements = new Map<string, Database.Statement<[Values]>>();

  constructor(file: string) {
    mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
    this.#database = new Database(file);
    this.#database.pragma('journal_mode = WAL');
    // Files are deleted right after their rows, so a power failure must not bring the rows back.
    this.#database.pragma('synchronous = FULL');
    this.#database.pragma('foreign_keys = ON');
  }

  /** Creates the tables that do not exist yet. */
  define(schema: string): void {
    this.#database.exec(schema);
  }

  all<Row>(sql: string, values: Values = {}): Row[] {
    return this.#prepare(sql).all(values) as Row[];
  }

  get<Row>(sql: string, values: Values = {}): Row | undefined {
    return this.#prepare(sql).get(values) as Row | undefined;
  }

  /** Returns the number of rows that have changed. */
  run(sql: string, values: Values = {}): number {
    return this.#prepare(sql).run(values).changes;
  }

  /** Runs all of the work, or nothing of it if it throws. */
  write<Result>(work: () => Result): Result {
    return this.#database.transaction(work).immediate();
  }

  close(): void {
    this.#database.close();
  }

  #prepare(sql: string): Database.Statement<[Values]> {
    const known = this.#statements.get(sql) ?? this.#database.prepare<[Values]>(sql);
    this.#statements.set(sql, known);
    return known;
  }
}
