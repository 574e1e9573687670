import { sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { recordId, time } from '../db/columns.ts';

/** Maps what was imported to what it became here, so that a repeated import finds it again. */
export const dataImportRecords = sqliteTable(
  'data_import_records',
  {
    id: recordId(),
    /** The installation or package that the data came from, bound to the identity that imported it. */
    sourceInstance: text('source_instance').notNull(),
    capability: text('capability', { enum: ['tasks', 'memory', 'resources'] }).notNull(),
    entityType: text('entity_type').notNull(),
    sourceId: text('source_id').notNull(),
    targetId: text('target_id').notNull(),
    state: text('state', { enum: ['planned', 'reserved', 'committed'] }).notNull(),
    createdAt: time('created_at').notNull(),
    importedAt: time('imported_at'),
  },
  (table) => [
    uniqueIndex('data_import_records_entry').on(
      table.sourceInstance,
      table.capability,
      table.entityType,
      table.sourceId,
    ),
  ],
);
