import { index, integer, primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core';

/** The skills, plugins and connectors that an organisation has installed for its members. */
export const managedResources = sqliteTable(
  'managed_resources',
  {
    identityKey: text('identity_key').notNull(),
    orgId: text('org_id').notNull(),
    userId: text('user_id').notNull(),
    resourceType: text('resource_type').notNull(),
    resourceOrigin: text('resource_origin').notNull(),
    resourceId: text('resource_id').notNull(),
    /** The installed folder; empty for a connector. */
    folderName: text('folder_name').notNull(),
    resolvedRevisionId: text('resolved_revision_id').notNull().default(''),
    targetVersion: text('target_version').notNull().default(''),
    contentHash: text('content_hash').notNull(),
    sourceMarketItemId: text('source_market_item_id').notNull().default(''),
    lastStateHash: text('last_state_hash'),
    /** In milliseconds. The resource may be used until then. */
    leaseExpiresAt: integer('lease_expires_at').notNull(),
    /** In milliseconds. */
    installedAt: integer('installed_at').notNull(),
    /** In milliseconds. */
    updatedAt: integer('updated_at').notNull(),
  },
  (table) => [
    primaryKey({ columns: [table.identityKey, table.resourceType, table.resourceId] }),
    index('managed_resources_owner').on(table.orgId, table.userId),
  ],
);
