import { inArray, sql } from 'drizzle-orm';
import { getDatabase, writeTransaction } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { appSettings } from './schema.ts';
import { identitySettingKey, REMOTE_IDENTITY_SETTINGS_PREFIX as prefix } from './setting-keys.ts';

/**
 * Copies the device's remote-control settings to an identity that is being activated. Only the first identity gets
 * them: once any identity has such settings, nothing is copied.
 */
export function seedRemoteIdentitySettingsForActivation(
  identityKey: string,
  keys: readonly string[],
): void {
  const database = getDatabase();
  writeTransaction(() => {
    const isScoped = sql`substr(${appSettings.key}, 1, ${prefix.length}) = ${prefix}`;
    if (database.select().from(appSettings).where(isScoped).get()) return;
    const rows = database
      .select()
      .from(appSettings)
      .where(inArray(appSettings.key, [...keys]))
      .all();
    for (const { key, value } of rows) {
      const copy = {
        key: identitySettingKey(prefix, identityKey, key),
        value,
        updatedAt: new Date(),
      };
      runMetadataWrite(database, 'appSettings', database.insert(appSettings).values(copy));
    }
  });
}
