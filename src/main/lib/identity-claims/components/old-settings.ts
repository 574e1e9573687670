import type Database from 'better-sqlite3';

/** Returns the stored text of a setting, or undefined if there is none. Throws if the old database cannot be read. */
export function readOldSetting(database: Database.Database, key: string): string | undefined {
  return readOldSettings(database, [key])[0]?.value;
}

export interface OldSetting {
  key: string;
  value: string;
  /** In seconds. */
  updatedAt: number;
}

/** Returns the settings with these keys, by key. A very old database has no settings at all. */
export function readOldSettings(
  database: Database.Database,
  keys: readonly string[],
): OldSetting[] {
  if (!hasTable(database, 'app_settings')) return [];
  const places = keys.map(() => '?').join(', ');
  const select = `SELECT key, value, updated_at AS updatedAt FROM app_settings WHERE key IN (${places}) ORDER BY key`;
  return database.prepare<string[], OldSetting>(select).all(...keys);
}

export function hasTable(database: Database.Database, name: string): boolean {
  const select = `SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?`;
  return database.prepare(select).get(name) !== undefined;
}
