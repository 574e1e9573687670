import { index, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { recordId, recordTimes, time } from '../db/columns.ts';

/** A directory in which tasks work. */
export const projects = sqliteTable('projects', {
  id: recordId(),
  name: text('name').notNull(),
  path: text('path').notNull().unique(),
  gitRemoteUrl: text('git_remote_url'),
  gitProvider: text('git_provider', { enum: ['github', 'gitlab', 'bitbucket'] }),
  gitOwner: text('git_owner'),
  gitRepo: text('git_repo'),
  ...recordTimes(),
});

/** A named group of tasks in the sidebar. Deleted projects keep their rows, so that the deletion can sync. */
export const localProjects = sqliteTable(
  'local_projects',
  {
    id: recordId(),
    name: text('name').notNull(),
    icon: text('icon').notNull(),
    iconColor: text('icon_color').notNull(),
    /** JSON list of absolute directories. */
    rootPaths: text('root_paths').notNull().default('[]'),
    sessionNamespace: text('session_namespace').notNull().default('standard'),
    identityKey: text('identity_key'),
    ...recordTimes(),
    /** When a task of the project was last moved in, renamed or scheduled. */
    lastActivityAt: time('last_activity_at'),
    deletedAt: time('deleted_at'),
  },
  (table) => [
    index('local_projects_owner').on(table.identityKey, table.sessionNamespace, table.createdAt),
  ],
);
