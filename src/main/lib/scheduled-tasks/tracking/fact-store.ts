import { and, asc, eq, like, lt, notLike } from 'drizzle-orm';
import { getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { cronTrackingFacts as facts } from '#main/lib/data/scheduled-tasks/schema.ts';
import type { TrackingFactEvent } from './facts.ts';

/** Stores the facts of one client instance by key, together with the events that wait to be sent. */
export class CronTrackingRepository {
  readonly #clientInstanceId: string;
  readonly #now: () => number;

  constructor(clientInstanceId: string, now: () => number) {
    this.#clientInstanceId = clientInstanceId;
    this.#now = now;
  }

  get<Fact>(key: string): Fact | undefined {
    const row = getDatabase()
      .select()
      .from(facts)
      .where(and(this.#isOwn(), eq(facts.key, key)))
      .get();
    return row?.value as Fact | undefined;
  }

  /** Lists the facts whose key begins with `kind` and a colon, oldest first. */
  list<Fact>(kind: 'run' | 'event', limit = -1): Fact[] {
    return getDatabase()
      .select()
      .from(facts)
      .where(and(this.#isOwn(), like(facts.key, `${kind}:%`)))
      .orderBy(asc(facts.writtenAt))
      .limit(limit)
      .all()
      .map(({ value }) => value as Fact);
  }

  /** Stores a fact and its event in one transaction. */
  commit(key: string, fact: unknown, event?: TrackingFactEvent): void {
    writeTransaction(() => {
      this.#put(key, fact);
      if (event) this.#put(`event:${event.event_id}`, event);
    });
  }

  acknowledge({ event_id }: TrackingFactEvent): void {
    getDatabase()
      .delete(facts)
      .where(and(this.#isOwn(), eq(facts.key, `event:${event_id}`)))
      .run();
  }

  /** Deletes old facts. Plans stay, because later facts refer to them. */
  pruneBefore(instant: number): void {
    const isOld = and(lt(facts.writtenAt, instant), notLike(facts.key, 'plan:%'));
    getDatabase().delete(facts).where(and(this.#isOwn(), isOld)).run();
  }

  #put(key: string, value: unknown): void {
    const written = { value, writtenAt: this.#now() };
    getDatabase()
      .insert(facts)
      .values({ clientInstanceId: this.#clientInstanceId, key, ...written })
      .onConflictDoUpdate({ target: [facts.clientInstanceId, facts.key], set: written })
      .run();
  }

  #isOwn() {
    return eq(facts.clientInstanceId, this.#clientInstanceId);
  }
}
