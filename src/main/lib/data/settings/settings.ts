import { eq } from 'drizzle-orm';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { getDatabase, writeTransaction } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { appSettings } from './schema.ts';
import {
  assertGenericSettingKey,
  isHiddenSetting,
  MODEL_PREFERENCE_KEYS,
  resolveIdentityPreferenceKey,
  SETTING_DEFAULTS,
} from './setting-keys.ts';

const log = createCategoryLogger('Settings');
const changes = new Emitter<string>((error) => log.error('A listener to settings failed', error));

/** Calls with the stored key after each change of a value. */
export const onSettingChanged = changes.on;

/**
 * The stored value, or its default. A failed read also answers the default: who changes a value and writes it
 * back must use `updateSetting`, or ask for the failure.
 */
export function getSetting(key: string, options: { throwOnError?: boolean } = {}): unknown {
  const storedKey = resolveKey(key);
  try {
    return readStoredSetting(storedKey) ?? SETTING_DEFAULTS[key];
  } catch (error) {
    if (options.throwOnError) throw error;
    log.warn('A setting could not be read', { key, error });
    return SETTING_DEFAULTS[key];
  }
}

export function setSetting(key: string, value: unknown): void {
  const storedKey = resolveKey(key);
  // Choosing the same model again is no change that other devices should hear of.
  if (MODEL_PREFERENCE_KEYS.has(key)) {
    if (isStored(storedKey, value)) return;
    assertNoMigration();
  }
  writeStoredSetting(storedKey, value);
  changes.emit(storedKey);
}

/** Stores what `change` makes of the current value; nothing else can come between. */
export function updateSetting(key: string, change: (current: unknown) => unknown): void {
  const storedKey = resolveKey(key);
  writeTransaction(() => writeStoredSetting(storedKey, change(readStoredSetting(storedKey))));
  changes.emit(storedKey);
}

export function deleteSetting(key: string): void {
  if (MODEL_PREFERENCE_KEYS.has(key)) assertNoMigration();
  const storedKey = resolveKey(key);
  runMetadataWrite(
    'appSettings',
    getDatabase().delete(appSettings).where(eq(appSettings.key, storedKey)),
  );
}

/** All settings that are open to everybody, by their keys. */
export function readSettings(): Record<string, unknown> {
  const rows = getDatabase().select().from(appSettings).all();
  return Object.fromEntries(
    rows
      .filter(({ key }) => !isHiddenSetting(key))
      .map(({ key, value }) => [key, parseStored(value)]),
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

/** A migration copies which model each person prefers, so nobody may change it meanwhile. */
function assertNoMigration(): void {
  if (businessAdmission.isMigrationBlocked()) {
    throw new CodedError('SELECTIVE_MIGRATION_IN_PROGRESS');
  }
}

function resolveKey(key: string): string {
  assertGenericSettingKey(key);
  return resolveIdentityPreferenceKey(key);
}

function isStored(storedKey: string, value: unknown): boolean {
  return JSON.stringify(readStoredSetting(storedKey)) === JSON.stringify(value);
}

function parseStored(text: string): unknown {
  const value = parseJson(text);
  return value === undefined ? text : value;
}
