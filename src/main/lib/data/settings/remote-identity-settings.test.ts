import { expect, it } from 'vitest';
import { openTestDatabase } from '#test/database.ts';
import { seedRemoteIdentitySettingsForActivation } from './remote-identity-settings.ts';
import { identitySettingKey, REMOTE_IDENTITY_SETTINGS_PREFIX } from './setting-keys.ts';
import { readStoredSetting, writeStoredSetting } from './settings.ts';

it("gives the device's remote settings to the first identity only", () => {
  openTestDatabase();
  writeStoredSetting('remoteEnabled', true);
  const seeded = ['first', 'second'].map((identityKey) => {
    seedRemoteIdentitySettingsForActivation(identityKey, ['remoteEnabled', 'neverSet']);
    return readStoredSetting(
      identitySettingKey(REMOTE_IDENTITY_SETTINGS_PREFIX, identityKey, 'remoteEnabled'),
    );
  });
  expect(seeded).toEqual([true, undefined]);
});
