import { blob, integer, primaryKey, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { recordId, recordTimes } from '../data/db/columns.ts';

/** The settings of an identity's channels. */
export const channelConfigs = sqliteTable(
  'im_channel_configs',
  {
    identityKey: text('identity_key').notNull(),
    channelId: text('channel_id').notNull(),
    /** Increases with every change, also across a deletion, so that work for an earlier config is recognised. */
    revision: integer('revision').notNull(),
    /** Encrypted, because it can hold secrets. Null once the config was deleted. */
    encryptedConfig: blob('encrypted_config', { mode: 'buffer' }),
    /** Whether settings of an installation without identities wait to be taken over. */
    migrationPending: integer('migration_pending', { mode: 'boolean' }).notNull().default(false),
    ...recordTimes(),
  },
  (table) => [primaryKey({ columns: [table.identityKey, table.channelId] })],
);

/** What a channel remembers between starts, such as its position in the platform's updates. */
export const channelStates = sqliteTable(
  'im_channel_states',
  {
    identityKey: text('identity_key').notNull(),
    channelId: text('channel_id').notNull(),
    key: text('key').notNull(),
    encryptedValue: blob('encrypted_value', { mode: 'buffer' }).notNull(),
    ...recordTimes(),
  },
  (table) => [primaryKey({ columns: [table.identityKey, table.channelId, table.key] })],
);

/** The senders and groups that may write to the agent. */
export const channelPairings = sqliteTable(
  'im_channel_pairings',
  {
    id: recordId(),
    identityKey: text('identity_key').notNull(),
    channelId: text('channel_id').notNull(),
    /** The bot that they were paired with. */
    robotId: text('robot_id').notNull(),
    bindingKey: text('binding_key').notNull(),
    conversationType: text('conversation_type', { enum: ['direct', 'group'] }).notNull(),
    subjectName: text('subject_name').notNull(),
    senderStaffId: text('sender_staff_id'),
    /** The request that the user approved, so that a repeated approval is recognised. */
    requestId: text('request_id'),
    requestRevision: integer('request_revision'),
    ...recordTimes(),
  },
  (table) => [
    uniqueIndex('im_channel_pairings_subject').on(
      table.identityKey,
      table.channelId,
      table.robotId,
      table.bindingKey,
    ),
  ],
);

/** Senders and groups that wait for the user's approval. */
export const pendingPairings = sqliteTable(
  'im_pending_pairings',
  {
    id: recordId(),
    identityKey: text('identity_key').notNull(),
    channelId: text('channel_id').notNull(),
    robotId: text('robot_id').notNull(),
    bindingKey: text('binding_key').notNull(),
    /** Increases with every message of the sender. */
    revision: integer('revision').notNull(),
    /** The request and the message that waits for an answer, encrypted. */
    encryptedPayload: blob('encrypted_payload', { mode: 'buffer' }).notNull(),
    ...recordTimes(),
  },
  (table) => [
    uniqueIndex('im_pending_pairings_subject').on(
      table.identityKey,
      table.channelId,
      table.robotId,
      table.bindingKey,
    ),
  ],
);
