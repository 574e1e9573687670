import { and, asc, eq } from 'drizzle-orm';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { spaceOutbox } from './schema.ts';

export type StoredSend = Omit<typeof spaceOutbox.$inferSelect, 'identityKey'>;

/** Keeps the undelivered messages of one identity, so that none is lost or sent twice. */
export class OutboxStore {
  readonly #identityKey: string;

  constructor(identityKey: string) {
    this.#identityKey = identityKey;
  }

  /** Returns the messages in the order in which they were sent. */
  read(): StoredSend[] {
    return getDatabase()
      .select()
      .from(spaceOutbox)
      .where(eq(spaceOutbox.identityKey, this.#identityKey))
      .orderBy(asc(spaceOutbox.createdAt))
      .all();
  }

  /** Returns whether a message waits to be delivered. */
  hasUnsettled(): boolean {
    return this.read().some(({ status }) => status !== 'failed');
  }

  save(message: StoredSend): void {
    const row = { ...message, identityKey: this.#identityKey };
    getDatabase()
      .insert(spaceOutbox)
      .values(row)
      .onConflictDoUpdate({ target: spaceOutbox.commandId, set: row })
      .run();
  }

  remove(commandId: string): void {
    const isOwn = eq(spaceOutbox.identityKey, this.#identityKey);
    getDatabase()
      .delete(spaceOutbox)
      .where(and(isOwn, eq(spaceOutbox.commandId, commandId)))
      .run();
  }
}
