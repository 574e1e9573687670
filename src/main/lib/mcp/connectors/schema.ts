import { blob, integer, primaryKey, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';

/** An identity's storage is initialised once it has a row here. */
export const connectorHeads = sqliteTable('identity_connector_heads', {
  identityKey: text('identity_key').primaryKey(),
  /** Increases with every change of the identity's connectors or preferences. */
  revision: integer('revision').notNull(),
  /** The generation of `mcp.json` files that shows the current connectors. Null until it is published. */
  sourceDigest: text('source_digest'),
  storageVersion: integer('storage_version').notNull().default(1),
});

export const connectorRecords = sqliteTable(
  'identity_connector_records',
  {
    identityKey: text('identity_key').notNull(),
    connectorId: text('connector_id').notNull(),
    /** The name in lower case. */
    nameKey: text('name_key').notNull(),
    enabled: integer('enabled', { mode: 'boolean' }).notNull(),
    configRevision: integer('config_revision').notNull(),
    position: integer('position').notNull(),
    /** All other fields are encrypted, because commands, URLs and headers can hold secrets. */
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
