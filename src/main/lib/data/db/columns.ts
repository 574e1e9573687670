import { randomUUID } from 'node:crypto';
import { integer, text } from 'drizzle-orm/sqlite-core';

/**
 * Returns a time-ordered id. New rows then go to the end of each index, which keeps inserts fast in large
 * tables.
 */
export function createRecordId(): string {
  const time = Date.now().toString(16).padStart(12, '0');
  // This builds a version 7 UUID. After the version digit, it has the same layout as a random UUID.
  return `${time.slice(0, 8)}-${time.slice(8)}-7${randomUUID().slice(15)}`;
}

/** Declares a column that stores a `Date` in whole seconds. */
export const time = (name: string) => integer(name, { mode: 'timestamp' });

export const recordId = () => text('id').primaryKey().$defaultFn(createRecordId);

const now = () => new Date();

export const recordTimes = () => ({
  createdAt: time('created_at').notNull().$defaultFn(now),
  updatedAt: time('updated_at').notNull().$defaultFn(now),
});
