import {
  index,
  integer,
  primaryKey,
  sqliteTable,
  text,
  uniqueIndex,
} from 'drizzle-orm/sqlite-core';

const buildColumns = () => ({
  scopeKey: text('scope_key').notNull(),
  buildId: text('build_id').notNull(),
  resourceId: text('resource_id').notNull(),
});

/** Gives a file an id and personal states that outlive the builds of the index. Times are in milliseconds. */
export const localArtifactResources = sqliteTable(
  'local_artifact_resources',
  {
    id: text('id').primaryKey(),
    scopeKey: text('scope_key').notNull(),
    pathKey: text('path_key').notNull(),
    createdAt: integer('created_at').notNull(),
    lastAccessedAt: integer('last_accessed_at'),
    favoritedAt: integer('favorited_at'),
  },
  (table) => [uniqueIndex('local_artifact_resources_path').on(table.scopeKey, table.pathKey)],
);

export const localArtifactIndexFiles = sqliteTable(
  'local_artifact_index_files',
  {
    ...buildColumns(),
    canonicalPath: text('canonical_path').notNull(),
    name: text('name').notNull(),
    searchName: text('search_name').notNull(),
    extension: text('extension').notNull(),
    category: text('category').notNull(),
    mimeType: text('mime_type').notNull(),
    size: integer('size').notNull(),
    updatedAt: integer('updated_at').notNull(),
    contentRevision: text('content_revision').notNull(),
    available: integer('available', { mode: 'boolean' }).notNull(),
  },
  (table) => [
    primaryKey({ columns: [table.scopeKey, table.buildId, table.resourceId] }),
    index('local_artifact_index_files_updated').on(
      table.scopeKey,
      table.buildId,
      table.updatedAt,
      table.resourceId,
    ),
  ],
);

export const localArtifactIndexSources = sqliteTable(
  'local_artifact_index_sources',
  {
    ...buildColumns(),
    subChatId: text('sub_chat_id').notNull(),
    filePath: text('file_path').notNull(),
    /** False for a file of the user's own, which the conversation has only edited or presented. */
    isCreated: integer('is_created', { mode: 'boolean' }).notNull().default(false),
  },
  (table) => [
    primaryKey({
      columns: [table.scopeKey, table.buildId, table.resourceId, table.subChatId, table.filePath],
    }),
    index('local_artifact_index_sources_session').on(table.subChatId, table.buildId),
  ],
);

export const localArtifactIndexActiveBuilds = sqliteTable('local_artifact_index_active_builds', {
  scopeKey: text('scope_key').primaryKey(),
  buildId: text('build_id').notNull(),
});
