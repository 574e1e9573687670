import type Database from 'better-sqlite3';
import { hasTable } from './table-contract.ts';

/**
 * Gives the long messages that have lost pieces a readable text again. JSON with a gap could not be parsed, so one lost
 * page would make the whole conversation unreadable.
 */
export function repairCutMessages(client: Database.Database): void {
  // The damaged file may be older than this table.
  if (!hasTable(client, 'message_pieces')) return;
  const joined = (field: string) => `(SELECT group_concat(text, '') FROM (SELECT text
    FROM message_pieces WHERE message_row_id = row_id AND field = '${field}' ORDER BY number))`;
  const cut = client
    .prepare<[], number>(
      `SELECT row_id FROM messages WHERE parts = '[]' AND row_id IN (SELECT message_row_id FROM message_pieces)
       AND coalesce(json_valid(${joined('parts')}), 0) = 0`,
    )
    .pluck()
    .all();
  const repair = client.prepare(
    `UPDATE messages SET parts = json_array(json_object('type', 'text', 'text',
       coalesce(nullif(searchable_text, ''), ${joined('searchable_text')}, '')))
     WHERE row_id = ?`,
  );
  const removePieces = client.prepare(
    `DELETE FROM message_pieces WHERE message_row_id = ? AND field = 'parts'`,
  );
  client.transaction(() => {
    for (const rowId of cut) {
      repair.run(rowId);
      removePieces.run(rowId);
    }
  })();
}
