import { type Column, type SQL, sql } from 'drizzle-orm';

/** Whose tasks a device may see, and of which app mode. */
export interface SyncScope {
  identityKey: string;
  namespace: string;
}

/** "excluded": it is there, but not for this reader. */
export type Presence<Row> = { kind: 'visible'; row: Row } | { kind: 'excluded' | 'missing' };

export function toPresences<Row extends { id: string }>(
  ids: readonly string[],
  rows: readonly Row[],
  isVisible: (row: Row) => boolean,
): Map<string, Presence<Row>> {
  const presences = new Map<string, Presence<Row>>(ids.map((id) => [id, { kind: 'missing' }]));
  for (const row of rows) {
    presences.set(row.id, isVisible(row) ? { kind: 'visible', row } : { kind: 'excluded' });
  }
  return presences;
}

/** For any number of ids. */
export function isAmong(column: Column, ids: readonly string[]): SQL {
  return sql`${column} IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`;
}
