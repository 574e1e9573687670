import { type Column, type SQL, sql } from 'drizzle-orm';

/** The identity and namespace whose tasks a device may see. */
export interface SyncScope {
  identityKey: string;
  namespace: string;
}

/** "excluded" means that the row exists but the scope may not see it. */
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

/** Builds an IN condition that is not subject to SQLite's limit on bound parameters. */
export function isAmong(column: Column, ids: readonly string[]): SQL {
  return sql`${column} IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`;
}
