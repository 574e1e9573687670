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
    /** The version for optimistic locking; see `compareAndSwapSession`. */
    version: integer('version').notNull().default(0),
    localProjectId: text('local_project_id').references(() => localProjects.id),
    /** The workspace project. Its path is the working directory unless `worktreePath` is set. */
    projectId: text('project_id').references(() => projects.id),
    /** The chat that this one was started or forked from. That chat may have been deleted. */
    sourceChatId: text('source_chat_id'),
    worktreePath: text('worktree_path'),
    outputDirectory: text('output_directory'),
    /** The Git branches and the pull request that the task works on. */
    branch: text('branch'),
    baseBranch: text('base_branch'),
    prUrl: text('pr_url'),
    prNumber: integer('pr_number'),
    /** JSON list of paths. */
    additionalDirectories: text('additional_directories'),
    /** The origin of a messaging channel's chat. */
    source: text('source'),
    wecomAccountId: text('wecom_account_id'),
    wecomUserId: text('wecom_user_id'),
    ...recordTimes(),
    /** The time of the user's last message, or of the chat's creation. Triggers maintain it. */
    lastRoundStartedAt: time('last_round_started_at')
      .notNull()
      .default(sql`0`),
    archivedAt: time('archived_at'),
    deletedAt: time('deleted_at'),
  },
  (table) => [
    index('chats_owner').on(table.identityKey, table.sessionNamespace),
    // The sidebar's queries use the following indexes.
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
    /** The id of the engine session that ran the last turn. */
    sessionId: text('session_id'),
    mode: text('mode').notNull().default('agent'),
    modelLevel: text('model_level'),
    /** Set while a turn runs. */
    streamId: text('stream_id'),
    /** The whole conversation as a JSON array, as older versions stored it. It is kept after migration. */
    messages: text('messages').notNull().default('[]'),
    /** Set once `messages` was copied into message rows, so that deleted messages never come back. */
    messagesMigratedAt: time('messages_migrated_at'),
    /** JSON object from message id to feedback. */
    messageFeedbacks: text('message_feedbacks'),
    /** JSON object; each area keeps its own members in it. */
    ext: text('ext'),
    ...recordTimes(),
  },
  (table) => [index('sub_chats_chat').on(table.chatId, table.updatedAt)],
);
