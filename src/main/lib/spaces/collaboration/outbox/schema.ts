import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type { SpaceCommand } from '#shared/spaces/conversation.ts';

/** Holds the messages to spaces whose delivery is not settled. */
export const spaceOutbox = sqliteTable(
  'space_outbox',
  {
    commandId: text('command_id').primaryKey(),
    identityKey: text('identity_key').notNull(),
    spaceId: text('space_id').notNull(),
    conversationId: text('conversation_id').notNull(),
    command: text('command', { mode: 'json' })
      .$type<Extract<SpaceCommand, { kind: 'send' }>>()
      .notNull(),
    status: text('status', { enum: ['sending', 'unknown', 'failed'] }).notNull(),
    errorCode: text('error_code'),
    /** In milliseconds. */
    createdAt: integer('created_at').notNull(),
  },
  (table) => [index('space_outbox_owner').on(table.identityKey, table.createdAt)],
);
