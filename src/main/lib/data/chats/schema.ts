import { sql } from 'drizzle-orm';
import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { recordId, recordTimes, time } from '../db/columns.ts';
import { localProjects, projects } from '../projects/schema.ts';

/** A task in the sidebar, or the chat of a messaging channel. */
export const chats = sqliteTable(
  'chats',
  {
    id: recordId(),
    name: text('name'),
    chatType: text('chat_type', { enum: ['task', 'im'] })
      .notNull()
      .default('task'),
    /** The app mode that the chat belongs to. */
    sessionNamespace: text('session_namespace').notNull().default('standard'),
    identityKey: text('identity_key'),
    /** JSON object; each area keeps its own members in it. */
    ext: text('ext'),
    /** Grows by one with each guarded change; see `compareAndSwapSession`. */
    version: integer('version').notNull().default(0),
    localProjectId: text('local_project_id').references(() => localProjects.id),
    /** The directory in which it works where it has none of its own. */
    projectId: text('project_id').references(() => projects.id),
    /** The chat that this one was started or forked from. It may be gone. */
    sourceChatId: text('source_chat_id'),
    worktreePath: text('worktree_path'),
    outputDirectory: text('output_directory'),
    /** JSON list of paths. */
    additionalDirectories: text('additional_directories'),
    /** Where the chat of a messaging channel comes from. */
    source: text('source'),
    wecomAccountId: text('wecom_account_id'),
    wecomUserId: text('wecom_user_id'),
    ...recordTimes(),
    /** When the user last wrote, or else when the chat was made. Triggers keep it. */
    lastRoundStartedAt: time('last_round_started_at')
      .notNull()
      .default(sql`0`),
    archivedAt: time('archived_at'),
    deletedAt: time('deleted_at'),
  },
  (table) => [
    index('chats_owner').on(table.identityKey, table.sessionNamespace),
    // The sidebar reads its tasks along these two.
    index('chats_active')
      .on(table.identityKey, table.sessionNamespace, table.lastRoundStartedAt, table.id)
      .where(sql`archived_at IS NULL AND deleted_at IS NULL`),
    index('chats_project').on(table.projectId),
    index('chats_local_project').on(table.localProjectId, table.lastRoundStartedAt),
  ],
);

/** One conversation of a chat. */
export const subChats = sqliteTable(
  'sub_chats',
  {
    id: recordId(),
    chatId: text('chat_id')
      .notNull()
      .references(() => chats.id, { onDelete: 'cascade' }),
    name: text('name'),
    /** The engine's session of the last turn. */
    sessionId: text('session_id'),
    mode: text('mode').notNull().default('agent'),
    modelLevel: text('model_level'),
    /** Set while a turn runs. */
    streamId: text('stream_id'),
    /** The whole conversation as older versions kept it; its messages now have rows of their own. */
    messages: text('messages').notNull().default('[]'),
    /** JSON object from message id to feedback. */
    messageFeedbacks: text('message_feedbacks'),
    /** JSON object; each area keeps its own members in it. */
    ext: text('ext'),
    ...recordTimes(),
  },
  (table) => [index('sub_chats_chat').on(table.chatId, table.updatedAt)],
);
