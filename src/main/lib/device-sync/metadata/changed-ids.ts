import { prepared } from '#main/lib/data/db/database.ts';

/** Returns the ids in a column of written rows, each once. */
export function idsOf(rows: readonly Record<string, unknown>[], column: string): string[] {
  const ids = rows.map((row) => row[column]).filter((id) => typeof id === 'string');
  return [...new Set(ids)];
}

/** Returns the tasks of the changed conversations. Some writes return only the ids of the conversations. */
export function readChatIds(rows: readonly Record<string, unknown>[]): string[] {
  const unnamed = idsOf(
    rows.filter(({ chatId }) => chatId === undefined),
    'id',
  );
  if (unnamed.length === 0) return idsOf(rows, 'chatId');
  const found = prepared<{ id: string }>(
    'SELECT DISTINCT chat_id AS id FROM sub_chats WHERE id IN (SELECT value FROM json_each($ids))',
  ).all({ ids: JSON.stringify(unnamed) });
  return [...new Set([...idsOf(rows, 'chatId'), ...found.map(({ id }) => id)])];
}
