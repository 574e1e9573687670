import { integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { recordId } from '#main/lib/data/db/columns.ts';

const subChatId = () =>
  text('sub_chat_id')
    .notNull()
    .references(() => subChats.id, { onDelete: 'cascade' });

const fence = () => ({
  chatId: text('chat_id').notNull(),
  identityKey: text('identity_key').notNull(),
  mainEpoch: text('main_epoch').notNull(),
  inputRevision: integer('input_revision').notNull(),
});

/** Says which suggestion a conversation may show. */
export const promptSuggestionStates = sqliteTable('prompt_suggestion_states', {
  subChatId: subChatId().primaryKey(),
  ...fence(),
  canonicalSourceTurnId: text('canonical_source_turn_id'),
  jobId: text('job_id'),
  /** Is "running", "completed", "invalidated", or the status that a suggestion was retired with. */
  status: text('status').notNull(),
  activeId: text('active_id'),
});

/** Holds one row for each suggestion that was produced. */
export const promptSuggestions = sqliteTable(
  'prompt_suggestions',
  {
    id: recordId(),
    subChatId: subChatId(),
    ...fence(),
    jobId: text('job_id').notNull(),
    canonicalSourceTurnId: text('canonical_source_turn_id').notNull(),
    sourceInputId: text('source_input_id').notNull(),
    parentProductSessionId: text('parent_product_session_id').notNull(),
    parentBillingTurnId: text('parent_billing_turn_id').notNull(),
    text: text('text').notNull(),
    /** In milliseconds. */
    createdAt: integer('created_at').notNull(),
    ownerContinuityKey: text('owner_continuity_key'),
  },
  (table) => [
    uniqueIndex('prompt_suggestions_source').on(
      table.subChatId,
      table.identityKey,
      table.canonicalSourceTurnId,
    ),
  ],
);
