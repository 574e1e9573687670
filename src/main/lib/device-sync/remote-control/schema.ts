import { integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { time } from '#main/lib/data/db/columns.ts';

/** Older versions, to which an update can return, record here which conversations the remote-control service knows. */
export const remoteControlSessions = sqliteTable(
  'remote_control_sessions',
  {
    subChatId: text('sub_chat_id')
      .primaryKey()
      .references(() => subChats.id, { onDelete: 'cascade' }),
    chatId: text('chat_id').notNull(),
    cwd: text('cwd').notNull(),
    remoteSessionId: text('remote_session_id').notNull(),
    /** The last event of the remote session that this computer has handled. */
    lastBrokerEventSeq: integer('last_broker_event_seq'),
    /** The sequence of the last message that was copied, or -1. */
    lastSyncedSeq: integer('last_synced_seq').notNull().default(-1),
    lastPublishedMsgId: text('last_published_msg_id'),
    /** The import that is running. */
    importId: text('import_id'),
    importMode: text('import_mode', { enum: ['full', 'delta'] }),
    importStatus: text('import_status', { enum: ['running', 'committed', 'failed'] }),
    importError: text('import_error'),
    /** Another import may start from then on, even if this one has not ended. */
    importLockExpiresAt: time('import_lock_expires_at'),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [uniqueIndex('remote_control_sessions_remote').on(table.remoteSessionId)],
);
