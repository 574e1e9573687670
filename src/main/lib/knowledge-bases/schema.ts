import { integer, primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core';

/** A copy of the notebooks that each identity can search. */
export const knowledgeBases = sqliteTable(
  'knowledge_bases',
  {
    /** The notebook's id in the notebook service. */
    id: text('id').notNull(),
    identityKey: text('identity_key').notNull(),
    ownerId: text('owner_id').notNull(),
    title: text('title').notNull().default(''),
    /** Whether the agent searches this notebook without being asked. */
    autoSearch: integer('auto_search', { mode: 'boolean' }).notNull().default(false),
    source: text('source', { enum: ['owned', 'shared'] })
      .notNull()
      .default('owned'),
  },
  (table) => [primaryKey({ columns: [table.identityKey, table.id] })],
);
