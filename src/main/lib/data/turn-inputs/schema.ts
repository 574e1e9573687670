import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type { TurnInputSource, TurnInputState } from '#shared/turn-inputs.ts';
import { subChats } from '../chats/schema.ts';

const moment = (name: string) => integer(name, { mode: 'timestamp_ms' });

/** The durable queue of turn inputs. Finished inputs stay as small tombstones. */
export const agentTurnInputs = sqliteTable(
  'agent_turn_inputs',
  {
    id: text('id').primaryKey(),
    chatId: text('chat_id').notNull(),
    subChatId: text('sub_chat_id')
      .notNull()
      .references(() => subChats.id, { onDelete: 'cascade' }),
    messageId: text('message_id').notNull(),
    /** Holds a `PersistedTurnInput` as JSON. */
    content: text('content').notNull(),
    state: text('state').$type<TurnInputState>().notNull(),
    version: integer('version').notNull().default(1),
    position: integer('position').notNull(),
    source: text('source').$type<TurnInputSource>().notNull(),
    /**
     * "session-default" inputs may join the running turn or get their own, and "running-turn" inputs are discarded if
     * that turn ends without them. All others only get their own.
     */
    deliveryPolicy: text('delivery_policy').notNull().default('session-default'),
    /** The running turn that the input is being steered into. */
    targetTurnId: text('target_turn_id'),
    /** "default" means that the conversation's setting steered the input, not the user. */
    steerOrigin: text('steer_origin'),
    /** The sequence of the input's message, once the running turn has accepted it. */
    acceptedSequence: integer('accepted_sequence'),
    handedOffAt: moment('handed_off_at'),
    targetTurnCompletedAt: moment('target_turn_completed_at'),
    blockedByPause: integer('blocked_by_pause', { mode: 'boolean' }).notNull().default(false),
    errorCode: text('error_code'),
    errorMessage: text('error_message'),
    promptPreview: text('prompt_preview').notNull().default(''),
    attachmentCount: integer('attachment_count').notNull().default(0),
    createdAt: moment('created_at')
      .notNull()
      .$defaultFn(() => new Date()),
    updatedAt: moment('updated_at')
      .notNull()
      .$defaultFn(() => new Date()),
  },
  (table) => [
    index('agent_turn_inputs_queue').on(
      table.subChatId,
      table.state,
      table.position,
      table.createdAt,
    ),
  ],
);
