import { blob, index, primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { subChats } from '../chats/schema.ts';
import { recordTimes } from '../db/columns.ts';

/** Reserves the ids of new tasks before their first message, and records who may use them. */
export const sessionDrafts = sqliteTable(
  'session_drafts',
  {
    subChatId: text('sub_chat_id').primaryKey(),
    chatId: text('chat_id').notNull().unique(),
    identityKey: text('identity_key').notNull(),
    sessionNamespace: text('session_namespace').notNull(),
    /** The storage partition of the window that owns the draft. */
    windowStorageId: text('window_storage_id').notNull(),
    status: text('status', { enum: ['draft', 'creating', 'created', 'discarding'] })
      .notNull()
      .default('draft'),
    /** The id and request hash of the latest attempt to create the task. */
    submissionId: text('submission_id'),
    requestHash: text('request_hash'),
    /** A JSON list of the ids of earlier attempts, which are never accepted again. */
    retiredSubmissionIds: text('retired_submission_ids').notNull().default('[]'),
    ...recordTimes(),
  },
  (table) => [index('session_drafts_owner').on(table.identityKey, table.status)],
);

/** Keeps what users have typed and neither sent nor saved yet. */
export const keptTexts = sqliteTable(
  'kept_texts',
  {
    identityKey: text('identity_key').notNull(),
    name: text('name').notNull(),
    /** The conversation with which the text is deleted. */
    subChatId: text('sub_chat_id').references(() => subChats.id, { onDelete: 'cascade' }),
    encryptedValue: blob('encrypted_value', { mode: 'buffer' }).notNull(),
    ...recordTimes(),
  },
  (table) => [
    primaryKey({ columns: [table.identityKey, table.name] }),
    index('kept_texts_conversation').on(table.subChatId),
  ],
);
