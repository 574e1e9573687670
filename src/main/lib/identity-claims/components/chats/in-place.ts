import { type AppDatabase, withDatabase } from '#main/lib/data/db/database.ts';
import {
  type CopiedMessage,
  insertCopiedMessage,
} from '#main/lib/data/messages/copied-messages.ts';
import type { ClaimRow } from '../claimed-table.ts';
import type { ChatSource } from './chat-source.ts';
import type { ClaimedChat } from './claimed-chats.ts';

/** Changes those rows of the chats that differ for their new owner, in the database that they are in. */
export function rewriteRecordsInPlace(
  database: AppDatabase,
  source: ChatSource,
  chats: readonly ClaimedChat[],
): void {
  const { $client } = database;
  const update = {
    sub_chats: source.tables.sub_chats.updateIn($client),
    agent_turn_inputs: source.tables.agent_turn_inputs.updateIn($client),
  };
  const removeMessage = $client.prepare('DELETE FROM messages WHERE id = ?');
  const hasMessage = $client.prepare('SELECT 1 FROM messages WHERE id = ?');
  const replaceMessage = (row: ClaimRow): void => {
    removeMessage.run(row.id);
    withDatabase(database, () => insertCopiedMessage(row as unknown as CopiedMessage));
  };
  for (const chat of chats) {
    for (const record of source.readRecords(chat.id)) {
      const { table, row: before } = record;
      const row = chat.convert(record);
      if (table === 'messages') {
        const hasChanged = row.parts !== before.parts || row.metadata !== before.metadata;
        // Messages in the form of early versions have no row yet.
        if (hasChanged || hasMessage.get(row.id) === undefined) replaceMessage(row);
      } else if (table === 'sub_chats' || table === 'agent_turn_inputs') update[table](row);
    }
  }
}
