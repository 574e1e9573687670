import type Database from 'better-sqlite3';
import DatabaseConnection from '#platform/system/sqlite.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { jsonDigest } from '#main/lib/system/json-digest.ts';
import {
  type DatabaseSnapshot,
  openDatabaseSnapshot,
  toSourceDatabaseError,
} from '#main/lib/data-import/foreign-data/database-snapshot.ts';
import type { IdentityClaim } from '../component.ts';
import {
  type ChatReference,
  readAppChatReferences,
  removeForeignAppSessions,
} from './chat-references.ts';

/** A private copy of an application's database, without what belongs to chats of others. */
export class AppDatabaseCopy {
  readonly references: readonly ChatReference[];
  readonly #snapshot: DatabaseSnapshot;
  #file: string | undefined;

  private constructor(snapshot: DatabaseSnapshot) {
    this.#snapshot = snapshot;
    this.references = listReferences(snapshot.database);
  }

  /** Throws `SOURCE_DATABASE_DAMAGED` for a damaged database. */
  static async open(file: string, claim: IdentityClaim): Promise<AppDatabaseCopy> {
    const { signal, temporaryDirectory, source, chatIds } = claim;
    const snapshot = await openDatabaseSnapshot(file, { signal, directory: temporaryDirectory });
    const findChat = {
      chat: source.database.prepare('SELECT id FROM chats WHERE id = ?').pluck(),
      'sub-chat': source.database.prepare('SELECT chat_id FROM sub_chats WHERE id = ?').pluck(),
    };
    try {
      removeForeignAppSessions(snapshot.database, ({ kind, id }) => {
        const chatId = findChat[kind].get(id);
        return typeof chatId === 'string' && !chatIds.has(chatId);
      });
      return new AppDatabaseCopy(snapshot);
    } catch (error) {
      await snapshot[Symbol.asyncDispose]();
      throw toSourceDatabaseError(error, file);
    }
  }

  get digest(): string {
    return jsonDigest(this.references);
  }

  /** Writes the database to a new file. */
  write(file: string): void {
    this.#snapshot.database.prepare('VACUUM INTO ?').run(file);
    this.#file = file;
  }

  /** Reads the written file, and returns the digest of what it refers to. */
  verify(): string {
    const database = new DatabaseConnection(this.#file, { readonly: true });
    try {
      const isIntact = database.pragma('quick_check', { simple: true }) === 'ok';
      if (!isIntact) throw new IdentityClaimError('CLAIM_TARGET_CHANGED');
      return jsonDigest(listReferences(database));
    } finally {
      database.close();
    }
  }

  dispose(): PromiseLike<void> {
    return this.#snapshot[Symbol.asyncDispose]();
  }
}

function listReferences(database: Database.Database): ChatReference[] {
  return [...readAppChatReferences(database)].filter((reference) => reference !== null);
}
