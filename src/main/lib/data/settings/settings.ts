import { eq } from 'drizzle-orm';
import { createCategoryLogger } from '#main/lib/observability/logger.ts';
import { parseJson } from '#shared/json.ts';
import { getDatabase, writeTransaction } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { appSettings } from './schema.ts';
import { resolveSettingKey } from './setting-keys.ts';

const log = createCategoryLogger('Settings');
/**
 * The stored value, or undefined. A failed read also answers undefined: who changes a value and writes it
 * back must use `updateSetting`.
 */
export function getSetting(key: string): unknown {
  const storedKey = resolveSettingKey(key);
  try {
    return readStoredSetting(storedKey);
  } catch (error) {
    log.warn('A setting could not be read', { key, error });
    return undefined;
  }
}

export function setSetting(key: string, value: unknown): void {
  writeStoredSetting(resolveSettingKey(key), value);
}

/** Stores what `change` makes of the current value; nothing else can come between. */
export function updateSetting(key: string, change: (current: unknown) => unknown): void {
  const storedKey = resolveSettingKey(key);
  writeTransaction(() => writeStoredSetting(storedKey, change(readStoredSetting(storedKey))));
}

export function deleteSetting(key: string): void {
  const storedKey = resolveSettingKey(key);
  runMetadataWrite(
    'appSettings',
    getDatabase().delete(appSettings).where(eq(appSettings.key, storedKey)),
  );
}

/** For the owners of settings that `getSetting` refuses, by their full key. Failures are theirs to see. */
export function readStoredSetting(storedKey: string): unknown {
  const row = getDatabase()
    .select({ value: appSettings.value })
    .from(appSettings)
    .where(eq(appSettings.key, storedKey))
    .get();
  return row && parseStored(row.value);
}

export function writeStoredSetting(storedKey: string, value: unknown): void {
  const row = { value: JSON.stringify(value), updatedAt: new Date() };
  runMetadataWrite(
    'appSettings',
    getDatabase()
      .insert(appSettings)
      .values({ key: storedKey, ...row })
      .onConflictDoUpdate({ target: appSettings.key, set: row }),
  );
}

function parseStored(text: string): unknown {
  const value = parseJson(text);
  return value === undefined ? text : value;
}
