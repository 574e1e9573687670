import type Database from 'better-sqlite3';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { listColumns } from '#main/lib/data-import/foreign-data/read-rows.ts';

/** Names a chat or a conversation that an application's database refers to. */
export interface ChatReference {
  kind: 'chat' | 'sub-chat';
  id: string;
}

const referenceColumns = [
  ['agent_sessions', 'parent_chat_id', 'chat'],
  ['agent_session_native_bindings', 'chat_id', 'chat'],
  ['agent_session_native_bindings', 'sub_chat_id', 'sub-chat'],
  ['agent_responses', 'chat_id', 'chat'],
  ['agent_responses', 'sub_chat_id', 'sub-chat'],
  ['desk_turns', 'chat_id', 'chat'],
  ['desk_turns', 'sub_chat_id', 'sub-chat'],
  ['desk_input_admissions', 'sub_chat_id', 'sub-chat'],
] as const;
const maxIdBytes = 4096;

/** Yields what the database refers to, and null for each row without a reference. */
export function* readAppChatReferences(
  database: Database.Database,
): Generator<ChatReference | null, void> {
  for (const [table, column, kind] of referenceColumns) {
    const columns = listColumns(database, table);
    if (columns.length === 0) continue;
    if (!columns.includes(column)) {
      throw new IdentityClaimError('CLAIM_NKAPP_SOURCE_SCHEMA_UNSUPPORTED');
    }
    const rows = database
      .prepare<[], { isMissing: number; id: unknown }>(
        `SELECT ${column} IS NULL AS isMissing,
           CASE WHEN octet_length(${column}) <= ${maxIdBytes} THEN ${column} END AS id FROM ${table}`,
      )
      .all();
    for (const { isMissing, id } of rows) {
      if (isMissing) yield null;
      else if (typeof id === 'string' && id !== '') yield { kind, id };
      else throw new IdentityClaimError('CLAIM_NKAPP_SOURCE_INVALID');
    }
  }
}

/** Throws `CLAIM_NKAPP_CHAT_OWNER_CONFLICT` if one of the chats belongs to somebody else. Missing ones are no conflict. */
export function assertAppChatOwners(
  database: Database.Database,
  identityKey: string,
  references: Iterable<ChatReference>,
): void {
  const findOwner = {
    chat: database.prepare('SELECT identity_key AS owner FROM chats WHERE id = ?'),
    'sub-chat': database.prepare(
      'SELECT identity_key AS owner FROM sub_chats JOIN chats ON chats.id = chat_id WHERE sub_chats.id = ?',
    ),
  };
  for (const { kind, id } of references) {
    const chat = findOwner[kind].get(id) as { owner: string | null } | undefined;
    if (chat && chat.owner !== identityKey) {
      throw new IdentityClaimError('CLAIM_NKAPP_CHAT_OWNER_CONFLICT');
    }
  }
}

/** Removes what belongs to chats of others. `isForeign` decides by the chat or conversation. */
export function removeForeignAppSessions(
  database: Database.Database,
  isForeign: (reference: ChatReference) => boolean,
): void {
  const foreign = { chat: new Set<string>(), 'sub-chat': new Set<string>() };
  for (const reference of readAppChatReferences(database)) {
    if (reference && isForeign(reference)) foreign[reference.kind].add(reference.id);
  }
  const run = (table: string, statement: string, ids: ReadonlySet<string>): void => {
    if (ids.size === 0 || listColumns(database, table).length === 0) return;
    database
      .prepare(`${statement} IN (SELECT value FROM json_each(?))`)
      .run(JSON.stringify([...ids]));
  };
  // What belongs to a session goes with it.
  database.pragma('foreign_keys = ON');
  run(
    'agent_sessions',
    'UPDATE agent_sessions SET parent_chat_id = NULL WHERE parent_chat_id',
    foreign.chat,
  );
  run(
    'agent_session_native_bindings',
    `DELETE FROM agent_sessions WHERE
       (SELECT chat_id FROM agent_session_native_bindings WHERE session_id = agent_sessions.id)`,
    foreign.chat,
  );
  run(
    'agent_response_forks',
    'DELETE FROM agent_response_forks WHERE target_chat_id',
    foreign.chat,
  );
  for (const [table, column, kind] of referenceColumns) {
    run(table, `DELETE FROM ${table} WHERE ${column}`, foreign[kind]);
  }
}
