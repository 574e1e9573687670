import { index, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { recordTimes } from '../db/columns.ts';

/** The ids of new tasks from before their first message on, and who may use them. */
export const sessionDrafts = sqliteTable(
  'session_drafts',
  {
    subChatId: text('sub_chat_id').primaryKey(),
    chatId: text('chat_id').notNull().unique(),
    identityKey: text('identity_key').notNull(),
    sessionNamespace: text('session_namespace').notNull(),
    /** The window that prepares the task. */
    windowStorageId: text('window_storage_id').notNull(),
    status: text('status', { enum: ['draft', 'creating', 'created', 'discarding'] })
      .notNull()
      .default('draft'),
    /** The latest message that was to make the task, and what it asked for. */
    submissionId: text('submission_id'),
    requestHash: text('request_hash'),
    /** JSON list of the messages before that one. They never count again, however late they are repeated. */
    retiredSubmissionIds: text('retired_submission_ids').notNull().default('[]'),
    ...recordTimes(),
  },
  (table) => [index('session_drafts_owner').on(table.identityKey, table.status)],
);
