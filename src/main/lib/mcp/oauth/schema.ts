import { blob, integer, primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { recordTimes } from '../../data/db/columns.ts';

/** The OAuth tokens of an installation in shared mode, by user and server name. */
export const mcpOAuthTokens = sqliteTable(
  'mcp_oauth_tokens',
  {
    userId: text('user_id').notNull(),
    serverName: text('server_name').notNull(),
    /** In milliseconds, unencrypted, so that the expiry can be read without a decryption. */
    expiresAt: integer('expires_at'),
    encryptedPayload: blob('encrypted_payload', { mode: 'buffer' }).notNull(),
    encryptionVersion: integer('encryption_version').notNull(),
    ...recordTimes(),
  },
  (table) => [primaryKey({ columns: [table.userId, table.serverName] })],
);

/** The OAuth credentials of each identity's connectors. A renamed connector keeps its credential. */
export const connectorCredentials = sqliteTable(
  'identity_connector_credentials',
  {
    identityKey: text('identity_key').notNull(),
    connectorId: text('connector_id').notNull(),
    /** In milliseconds. */
    expiresAt: integer('expires_at'),
    encryptedPayload: blob('encrypted_payload', { mode: 'buffer' }).notNull(),
    ...recordTimes(),
  },
  (table) => [primaryKey({ columns: [table.identityKey, table.connectorId] })],
);
