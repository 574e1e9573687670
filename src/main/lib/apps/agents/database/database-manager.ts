import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import path from 'node:path';
import type Database from 'better-sqlite3';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { isAppId } from '#shared/apps/structure.ts';
import { disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { openDatabase, toStorageError } from './agent-database.ts';

interface Deps {
  /** Holds a folder for each application. */
  readonly dataDirectory: string;
  /** Throws once the identity whose applications these are is no longer signed in. */
  readonly assertCurrent: () => void;
  /** Returns false for an application that was removed, whose conversations the user may still open. */
  readonly mayCreate?: (appId: string) => boolean;
  readonly log: Pick<CategoryLogger, 'warn'>;
}

/** Finds the database in which an application keeps its agents, their sessions and their responses. */
export interface AppAgentDatabases {
  /** Opens the database at its first use. Throws `STORAGE_UNAVAILABLE` if a removed application has none any more. */
  forApp: (appId: string) => Database.Database;
}

/** The databases of one identity's applications. One that cannot be opened does not affect the others. */
export class AppAgentDatabaseManager implements AppAgentDatabases {
  readonly #deps: Deps;
  readonly #opened = new Map<string, Database.Database>();
  /** The applications that were stopped for an update or removed. They may be back by now. */
  readonly #released = new Set<string>();
  #isClosed = false;
  #hasOpenedAll = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  forApp(appId: string): Database.Database {
    this.assertCurrentAccess();
    const opened = this.#opened.get(appId);
    if (opened) return opened;
    if (!isAppId(appId)) {
      throw new AgentCapabilityError('INVALID_REQUEST', 'Invalid application id');
    }
    const file = this.#locate(appId);
    if (!existsSync(file) && this.#deps.mayCreate?.(appId) === false) {
      throw new AgentCapabilityError('STORAGE_UNAVAILABLE', 'The application is not installed');
    }
    try {
      mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
      const database = openDatabase(file, appId);
      this.#opened.set(appId, database);
      return database;
    } catch (error) {
      throw toStorageError(error);
    }
  }

  /** Returns the database of an application that already has one. */
  find(appId: string): Database.Database | undefined {
    const isKnown = this.opened().has(appId) || (isAppId(appId) && existsSync(this.#locate(appId)));
    return isKnown ? this.forApp(appId) : undefined;
  }

  /** Returns the open databases by the ids of their applications. */
  opened(): ReadonlyMap<string, Database.Database> {
    this.assertCurrentAccess();
    return this.#opened;
  }

  /** Opens the databases that exist. Reports those that cannot be opened, and returns the others. */
  openExisting(
    onFailure: (appId: string, error: unknown) => void = () => {},
  ): ReadonlyMap<string, Database.Database> {
    this.assertCurrentAccess();
    const { dataDirectory } = this.#deps;
    return this.#open(existsSync(dataDirectory) ? readdirSync(dataDirectory) : [], onFailure);
  }

  #open(
    appIds: readonly string[],
    onFailure: (appId: string, error: unknown) => void = () => {},
  ): ReadonlyMap<string, Database.Database> {
    for (const appId of appIds) {
      this.#released.delete(appId);
      try {
        this.find(appId);
      } catch (error) {
        const details = { appId, error: errorMessage(error) };
        this.#deps.log.warn('App Session provider recovery failed', details);
        onFailure(appId, error);
      }
    }
    return this.#opened;
  }

  /** Returns the databases of all applications, which the first call opens. */
  all(): ReadonlyMap<string, Database.Database> {
    this.assertCurrentAccess();
    if (!this.#hasOpenedAll) {
      this.#hasOpenedAll = true;
      return this.openExisting();
    }
    const { mayCreate } = this.#deps;
    return this.#open([...this.#released].filter((appId) => mayCreate?.(appId) !== false));
  }

  /** Throws if the databases no longer belong to the signed-in identity. */
  assertCurrentAccess(): void {
    this.#deps.assertCurrent();
    if (!this.#isClosed) return;
    throw new AgentCapabilityError('STORAGE_UNAVAILABLE', 'The databases are closed');
  }

  /** Closes the database of an application, so that its data can be moved or deleted. */
  release(appId: string): void {
    this.#opened.get(appId)?.close();
    this.#opened.delete(appId);
    this.#released.add(appId);
  }

  close(): void {
    this.#isClosed = true;
    disposeAll(Array.from(this.#opened.keys(), (appId) => () => this.release(appId)));
  }

  #locate(appId: string): string {
    return path.join(this.#deps.dataDirectory, appId, 'host', 'agent.db');
  }
}
