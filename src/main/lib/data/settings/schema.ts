import { sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { time } from '../db/columns.ts';

export const appSettings = sqliteTable('app_settings', {
  key: text('key').primaryKey(),
  /** JSON for most keys; older ones may hold plain text. */
  value: text('value').notNull(),
  updatedAt: time('updated_at').notNull(),
});
