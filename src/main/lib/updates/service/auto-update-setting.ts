import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { buildValues } from '#shared/build-values.ts';

const autoUpdateSetting = defineSetting({
  key: 'updates.automatic',
  schema: z.boolean(),
  default: true,
  scope: 'device',
});

/** Returns whether the application looks for updates by itself. A build without a key to check them never does. */
export function isAutoUpdateEnabled(): boolean {
  return buildValues.updatePublicKey !== '' && getSetting(autoUpdateSetting);
}

export function getAutoUpdateSetting(): { enabled: boolean } {
  return { enabled: getSetting(autoUpdateSetting) };
}

export function setAutoUpdateSetting(enabled: boolean): { enabled: boolean } {
  setSetting(autoUpdateSetting, enabled);
  return getAutoUpdateSetting();
}
