import { asc, eq } from 'drizzle-orm';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { createSessionSchema } from '#shared/cloud-sessions/protocol.ts';
import { cloudAttempts } from './schema.ts';

export type StoredAttempt = Omit<typeof cloudAttempts.$inferSelect, 'identityKey'>;

/** Keeps the messages of one identity whose delivery is not settled, so that none is lost or sent twice. */
export class AttemptStore {
  readonly #identityKey: string;

  constructor(identityKey: string) {
    this.#identityKey = identityKey;
  }

  isEmpty(): boolean {
    return this.read().length === 0;
  }

  /** Leaves out what this version cannot send. */
  read(): StoredAttempt[] {
    return getDatabase()
      .select()
      .from(cloudAttempts)
      .where(eq(cloudAttempts.identityKey, this.#identityKey))
      .orderBy(asc(cloudAttempts.registeredAt))
      .all()
      .filter(({ request }) => createSessionSchema.safeParse(request).success);
  }

  save(attempt: StoredAttempt): void {
    const row = { ...attempt, identityKey: this.#identityKey };
    getDatabase()
      .insert(cloudAttempts)
      .values(row)
      .onConflictDoUpdate({ target: cloudAttempts.attemptId, set: row })
      .run();
  }

  remove(attemptId: string): void {
    getDatabase().delete(cloudAttempts).where(eq(cloudAttempts.attemptId, attemptId)).run();
  }
}
