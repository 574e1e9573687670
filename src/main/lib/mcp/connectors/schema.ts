import { blob, integer, primaryKey, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';

/** One row for each identity that ever had a connector. */
export const connectorHeads = sqliteTable('identity_connector_heads', {
  identityKey: text('identity_key').primaryKey(),
  /** Grows with each change of the connectors or preferences below. */
  revision: integer('revision').notNull(),
});

export const connectorRecords = sqliteTable(
  'identity_connector_records',
  {
    identityKey: text('identity_key').notNull(),
    connectorId: text('connector_id').notNull(),
    /** The name without regard to case. */
    nameKey: text('name_key').notNull(),
    enabled: integer('enabled', { mode: 'boolean' }).notNull(),
    configRevision: integer('config_revision').notNull(),
    position: integer('position').notNull(),
    /** Everything else, since commands, addresses and headers hold secrets. */
    encryptedDefinition: blob('encrypted_definition', { mode: 'buffer' }).notNull(),
  },
  (table) => [
    primaryKey({ columns: [table.identityKey, table.connectorId] }),
    uniqueIndex('identity_connector_names').on(table.identityKey, table.nameKey),
  ],
);

export const connectorPreferences = sqliteTable(
  'identity_connector_preferences',
  {
    identityKey: text('identity_key').notNull(),
    key: text('key').notNull(),
    encryptedValue: blob('encrypted_value', { mode: 'buffer' }).notNull(),
  },
  (table) => [primaryKey({ columns: [table.identityKey, table.key] })],
);
