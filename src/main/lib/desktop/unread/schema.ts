import { primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { chats } from '#main/lib/data/chats/schema.ts';
import { recordTimes } from '#main/lib/data/db/columns.ts';

/** Holds what is known about the read and unread turns of each task, one JSON document per key. */
export const desktopUnreadState = sqliteTable(
  'desktop_unread_state',
  {
    chatId: text('chat_id')
      .notNull()
      .references(() => chats.id, { onDelete: 'cascade' }),
    key: text('key').notNull(),
    value: text('value').notNull(),
    ...recordTimes(),
  },
  (table) => [primaryKey({ columns: [table.chatId, table.key] })],
);
