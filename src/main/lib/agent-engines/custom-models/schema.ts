import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { recordTimes } from '../../data/db/columns.ts';

/** The models that users have connected with their own keys. The rows never sync to other devices. */
export const byokCustomModels = sqliteTable(
  'byok_custom_models',
  {
    key: text('key').primaryKey(),
    identityKey: text('identity_key').notNull(),
    displayName: text('display_name').notNull(),
    provider: text('provider'),
    style: text('style'),
    format: text('format'),
    /** The name of the model on its server. */
    model: text('model').notNull(),
    url: text('url'),
    isVl: integer('is_vl', { mode: 'boolean' }).notNull(),
    isReasoning: integer('is_reasoning', { mode: 'boolean' }).notNull(),
    /** The context window. */
    maxInputTokens: integer('max_input_tokens').notNull(),
    maxOutputTokens: integer('max_output_tokens').notNull(),
    /** A JSON object of encrypted secrets, such as "api_key". */
    encryptedParameters: text('encrypted_parameters').notNull(),
    extraParams: text('extra_params', { mode: 'json' }).$type<Record<string, unknown>>(),
    ...recordTimes(),
  },
  (table) => [index('byok_custom_models_owner').on(table.identityKey)],
);

export type CustomModelRow = typeof byokCustomModels.$inferSelect;
