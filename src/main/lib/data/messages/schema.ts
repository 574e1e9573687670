import { integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { createRecordId, recordTimes } from '../db/columns.ts';
import { subChats } from '../chats/schema.ts';

/** The large texts stand last, so that reading the other columns never touches their pages. */
export const messages = sqliteTable(
  'messages',
  {
    /** The search index knows a message by this number. */
    rowId: integer('row_id').primaryKey(),
    id: text('id').notNull().$defaultFn(createRecordId),
    /** The id that the conversation uses, unique within it. */
    messageId: text('message_id').notNull(),
    /** That of the sub-chat, repeated for the queries over all chats. */
    chatId: text('chat_id').notNull(),
    subChatId: text('sub_chat_id')
      .notNull()
      .references(() => subChats.id, { onDelete: 'cascade' }),
    sequence: integer('sequence').notNull(),
    role: text('role', { enum: ['user', 'assistant', 'system'] }).notNull(),
    /** Rows from other stores bring their own; what the index has taken in is noted beside it. */
    searchStatus: text('search_status').notNull().default('ready'),
    ...recordTimes(),
    /** JSON object. */
    metadata: text('metadata'),
    searchableText: text('searchable_text'),
    /** JSON list of message parts. */
    parts: text('parts').notNull(),
  },
  (table) => [
    uniqueIndex('messages_sub_chat_sequence').on(table.subChatId, table.sequence),
    uniqueIndex('messages_sub_chat_message').on(table.subChatId, table.messageId),
  ],
);
