import {
  index,
  integer,
  primaryKey,
  sqliteTable,
  text,
  uniqueIndex,
} from 'drizzle-orm/sqlite-core';
import { createRecordId, recordTimes } from '../db/columns.ts';
import { subChats } from '../chats/schema.ts';

/** The large text columns come last, so that reading the others never loads their overflow pages. */
export const messages = sqliteTable(
  'messages',
  {
    /** The key of the message's entry in the search index. */
    rowId: integer('row_id').primaryKey(),
    id: text('id').notNull().$defaultFn(createRecordId),
    /** The id that clients use. It is unique within the conversation. */
    messageId: text('message_id').notNull(),
    /** The sub-chat's chat id, denormalised for queries across chats. */
    chatId: text('chat_id').notNull(),
    subChatId: text('sub_chat_id')
      .notNull()
      .references(() => subChats.id, { onDelete: 'cascade' }),
    sequence: integer('sequence').notNull(),
    role: text('role', { enum: ['user', 'assistant', 'system'] }).notNull(),
    /** Kept for imported rows. Indexing progress is tracked in the `messages_fts_*` tables instead. */
    searchStatus: text('search_status').notNull().default('ready'),
    ...recordTimes(),
    /** JSON object. */
    metadata: text('metadata'),
    searchableText: text('searchable_text'),
    /** JSON list of message parts. `message-content.ts` stores long contents in `messagePieces` instead. */
    parts: text('parts').notNull(),
  },
  (table) => [
    uniqueIndex('messages_id').on(table.id),
    uniqueIndex('messages_sub_chat_sequence').on(table.subChatId, table.sequence),
    uniqueIndex('messages_sub_chat_message').on(table.subChatId, table.messageId),
    // Tells a search the chat of a match without reading the whole row.
    index('messages_row_chat').on(table.rowId, table.chatId),
  ],
);

/** The long texts of messages, cut into pieces, so that saving a growing answer writes only its end. */
export const messagePieces = sqliteTable(
  'message_pieces',
  {
    messageRowId: integer('message_row_id')
      .notNull()
      .references(() => messages.rowId, { onDelete: 'cascade' }),
    /** The column of `messages` that the text belongs to. */
    field: text('field', { enum: ['parts', 'searchable_text'] }).notNull(),
    number: integer('number').notNull(),
    text: text('text').notNull(),
  },
  (table) => [primaryKey({ columns: [table.messageRowId, table.field, table.number] })],
);
