import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, updateSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';

/** Maps a user to the time before which the dedicated flow does not prompt that user again. */
const deferralsSetting = defineSetting({
  key: 'internal:updates.dedicatedNotifyDeferrals',
  schema: z.record(z.string(), z.unknown()),
  default: {},
  scope: 'device',
});
const log = createCategoryLogger('DedicatedNotifyDefer');

export function markDedicatedNotifyDeferred(
  key: string,
  seconds: number | undefined,
  now = Date.now(),
): void {
  if (!key || !seconds || !(seconds > 0)) return;
  try {
    updateSetting(deferralsSetting, (table) => ({
      ...Object.fromEntries(
        Object.entries(table).filter(([, until]) => typeof until === 'number' && until > now),
      ),
      [key]: Math.round(now + seconds * 1000),
    }));
  } catch (error) {
    log.warn('[DedicatedNotifyDefer] write failed', { error: errorMessage(error) });
  }
}

export function isDedicatedNotifyDeferred(key: string, now = Date.now()): boolean {
  const table = getSetting(deferralsSetting);
  const until = Object.hasOwn(table, key) ? table[key] : undefined;
  return typeof until === 'number' && until > now;
}

/** Removes the entry of the key, or all entries without one. */
export function clearDedicatedNotifyDeferred(key?: string): void {
  const table = getSetting(deferralsSetting);
  const hasEntry = key
    ? Object.hasOwn(table, key) && typeof table[key] === 'number'
    : Object.keys(table).length > 0;
  if (!hasEntry) return;
  try {
    updateSetting(deferralsSetting, (current) =>
      key ? Object.fromEntries(Object.entries(current).filter(([each]) => each !== key)) : {},
    );
  } catch (error) {
    log.warn('[DedicatedNotifyDefer] clear failed', { error: errorMessage(error) });
  }
}
