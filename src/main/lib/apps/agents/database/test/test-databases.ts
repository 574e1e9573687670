import type Database from 'better-sqlite3';
import { openDatabase } from '../agent-database.ts';

/** The databases of applications, in memory. */
export class TestDatabases {
  readonly #opened = new Map<string, Database.Database>();
  assertCurrentAccess = (): void => {};

  readonly forApp = (id: string): Database.Database => {
    const known = this.#opened.get(id);
    if (known) return known;
    const database = openDatabase(':memory:', id);
    this.#opened.set(id, database);
    return database;
  };

  readonly find = (id: string) => this.#opened.get(id);
  readonly all = () => this.#opened;
  readonly openExisting = () => this.#opened;

  remove(id: string): void {
    this.#opened.get(id)?.close();
    this.#opened.delete(id);
  }
}
