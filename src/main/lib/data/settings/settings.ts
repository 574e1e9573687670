import { eq, sql } from 'drizzle-orm';
import { findIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { getDatabase, prepared, withDatabase, writeTransaction } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import type { Setting } from './define-setting.ts';
import { MODEL_PREFERENCE_KEYS } from './model-preferences.ts';
import { appSettings } from './schema.ts';
import { assertGenericSettingKey, resolveIdentityPreferenceKey } from './setting-keys.ts';

/** JSON has no `undefined`; use `deleteSetting` to go back to the default. */
type Storable<Value> = NoInfer<Exclude<Value, undefined>>;

/** Holds the first identity that was signed in after settings of the device had become settings of each identity. */
const formerValuesHeirKey = 'internal:formerDeviceSettingsOwner';

const log = createCategoryLogger('Settings');
const changes = new Emitter<string>((error) => log.error('A settings listener failed', error));

/** Calls the listener with the stored key after each `setSetting` and `updateSetting`. */
export const onSettingChanged = changes.on;

/**
 * Returns the stored value, or the default if there is none or it fails the schema. A failed read also returns
 * the default unless `throwOnError` is set, so use `updateSetting` to change a value and write it back.
 */
export function getSetting<Value>(
  setting: Setting<Value>,
  options: { throwOnError?: boolean } = {},
): Value {
  if (setting.formerScope && !findIdentityScope()) return setting.default;
  const storedKey = resolveKey(setting);
  try {
    return readValue(setting, storedKey);
  } catch (error) {
    if (options.throwOnError) throw error;
    log.warn('Failed to read a setting', { key: setting.key, error });
    return setting.default;
  }
}

export function setSetting<Value>(setting: Setting<Value>, value: Storable<Value>): void {
  const storedKey = resolveKey(setting);
  if (writeValue(setting, storedKey, value)) changes.emit(storedKey);
}

/**
 * Reads, changes and writes the value in one transaction. Throws if the read fails. A value that only a newer version can
 * read is set aside, and that version finds it again.
 */
export function updateSetting<Value>(
  setting: Setting<Value>,
  change: (current: NoInfer<Value>) => Storable<Value>,
): void {
  const storedKey = resolveKey(setting);
  const isWritten = writeTransaction(() => {
    const value = change(readValue(setting, storedKey));
    const stored = readStoredSetting(storedKey);
    if (stored !== undefined && !setting.schema.safeParse(stored).success) {
      writeStoredSetting(asideKey(storedKey), stored);
    }
    return writeValue(setting, storedKey, value);
  });
  if (isWritten) changes.emit(storedKey);
}

export function deleteSetting(setting: Setting<unknown>): void {
  if (MODEL_PREFERENCE_KEYS.has(setting.key)) assertNoMigration();
  const storedKey = resolveKey(setting);
  deleteStoredSetting(storedKey);
  deleteStoredSetting(asideKey(storedKey));
}

/** Deletes every setting whose stored key begins with the prefix. Returns how many there were. */
export function deleteSettingsByPrefix(prefix: string): number {
  assertGenericSettingKey(prefix);
  // LIKE would ignore case and take the underscores of a prefix for wildcards.
  const hasPrefix = sql`substr(${appSettings.key}, 1, length(${prefix})) = ${prefix}`;
  return runMetadataWrite(
    getDatabase(),
    'appSettings',
    getDatabase().delete(appSettings).where(hasPrefix),
  ).changes;
}

/** Reads a row by its stored key, for the owners of guarded families. Throws if the read fails. */
export function readStoredSetting(storedKey: string): unknown {
  const row = prepared<{ value: string }>('SELECT value FROM app_settings WHERE key = $key').get({
    key: storedKey,
  });
  return row && parseStored(row.value);
}

/** Writes a row by its stored key, for the owners of guarded families. Listeners are not called. */
export function writeStoredSetting(
  storedKey: string,
  value: unknown,
  updatedAt = new Date(),
): void {
  const row = { value: JSON.stringify(value), updatedAt };
  runMetadataWrite(
    getDatabase(),
    'appSettings',
    getDatabase()
      .insert(appSettings)
      .values({ key: storedKey, ...row })
      .onConflictDoUpdate({ target: appSettings.key, set: row }),
  );
}

function readValue<Value>(
  setting: Setting<Value>,
  storedKey: string,
  database = getDatabase(),
): Value {
  const [aside, stored] = withDatabase(database, () => {
    const current = readStoredSetting(storedKey);
    return [
      readStoredSetting(asideKey(storedKey)),
      current === undefined ? adoptFormerValue(setting, storedKey) : current,
    ];
  });
  const restored = aside === undefined ? undefined : setting.schema.safeParse(aside);
  if (restored?.success) return restored.data;
  if (stored === undefined) return setting.default;
  const parsed = setting.schema.safeParse(stored);
  if (parsed.success) return parsed.data;
  log.warn('Ignoring an invalid stored setting', { key: setting.key });
  return setting.default;
}

/** Moves the value that the device had before each identity got its own to the current identity, if that is its heir. */
function adoptFormerValue({ key, formerScope }: Setting<unknown>, storedKey: string): unknown {
  const { identityKey } = findIdentityScope() ?? {};
  if (!formerScope || !identityKey) return undefined;
  const heir = readStoredSetting(formerValuesHeirKey);
  if (heir === undefined) writeStoredSetting(formerValuesHeirKey, identityKey);
  else if (heir !== identityKey) return undefined;
  const value = readStoredSetting(key);
  if (value === undefined) return undefined;
  writeTransaction(() => {
    writeStoredSetting(storedKey, value);
    deleteStoredSetting(key);
  });
  return value;
}

/** Returns whether the row was written. */
function writeValue(setting: Setting<unknown>, storedKey: string, value: unknown): boolean {
  const { key } = setting;
  if (MODEL_PREFERENCE_KEYS.has(key)) {
    // Choosing the same model again must neither sync to other devices nor fail during a migration.
    if (JSON.stringify(readStoredSetting(storedKey)) === JSON.stringify(value)) return false;
    assertNoMigration();
  }
  writeStoredSetting(storedKey, value);
  dropReadableAside(setting, storedKey);
  return true;
}

/** A value that was set aside and can be read again has been the current one. A new value replaces it. */
function dropReadableAside({ schema }: Setting<unknown>, storedKey: string): void {
  const aside = readStoredSetting(asideKey(storedKey));
  if (aside !== undefined && schema.safeParse(aside).success) {
    deleteStoredSetting(asideKey(storedKey));
  }
}

/** The key of a value that this version could not read when it wrote another one. */
function asideKey(storedKey: string): string {
  return `internal:unread:${storedKey}`;
}

function deleteStoredSetting(storedKey: string): void {
  runMetadataWrite(
    getDatabase(),
    'appSettings',
    getDatabase().delete(appSettings).where(eq(appSettings.key, storedKey)),
  );
}

function assertNoMigration(): void {
  if (businessAdmission.isMigrationBlocked()) {
    throw new CodedError('SELECTIVE_MIGRATION_IN_PROGRESS');
  }
}

function resolveKey(setting: Setting<unknown>): string {
  assertGenericSettingKey(setting.key);
  return resolveIdentityPreferenceKey(setting);
}

/** Older versions stored some values as plain text. */
function parseStored(text: string): unknown {
  const value = parseJson(text);
  return value === undefined ? text : value;
}
