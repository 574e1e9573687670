import { randomUUID } from 'node:crypto';
import { integer, text } from 'drizzle-orm/sqlite-core';

/**
 * A new id for a row. It begins with the time, so that rows made one after the other stand together in
 * every index: inserting stays fast however large a table grows.
 */
export function createRecordId(): string {
  const time = Date.now().toString(16).padStart(12, '0');
  // A version 7 UUID; the random one has the same form after its version.
  return `${time.slice(0, 8)}-${time.slice(8)}-7${randomUUID().slice(15)}`;
}

/** Times are stored in whole seconds and are `Date`s in the program. */
export const time = (name: string) => integer(name, { mode: 'timestamp' });

export const recordId = () => text('id').primaryKey().$defaultFn(createRecordId);

const now = () => new Date();

export const recordTimes = () => ({
  createdAt: time('created_at').notNull().$defaultFn(now),
  updatedAt: time('updated_at').notNull().$defaultFn(now),
});
