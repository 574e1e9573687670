import { getDeviceUserDataDir, getDevizovevDir } from '#main/lib/data/paths/path-manager.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { t } from '#main/lib/desktop/language.ts';
import { findLowDiskVolumes } from '#main/lib/desktop/low-disk-volumes.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { desktopNotificationsEnabledSetting } from './notification-setting.ts';

const checkIntervalMs = 10 * 60_000;

interface Deps {
  /** Returns the volumes with the user's data that are nearly full. */
  findLow: () => ReturnType<typeof findLowDiskVolumes>;
  warn: (megabytesLeft: number) => void;
}

/** Warns the user when the disk with the application's data becomes nearly full, until disposed. */
export function startDiskSpaceMonitor(
  { findLow, warn }: Deps = {
    findLow: () => findLowDiskVolumes([getDeviceUserDataDir(), getDevizovevDir()]),
    warn: notifyOfLowSpace,
  },
): Dispose {
  let wasLow = false;
  const check = async (): Promise<void> => {
    const low = await findLow();
    const isLow = low.length > 0;
    if (isLow && !wasLow) {
      const availableBytes = Math.min(...low.map((volume) => volume.availableBytes));
      warn(Math.floor(availableBytes / 1024 ** 2));
    }
    wasLow = isLow;
  };
  const timer = setInterval(() => void check(), checkIntervalMs).unref();
  void check();
  return () => clearInterval(timer);
}

function notifyOfLowSpace(megabytesLeft: number): void {
  const log = createCategoryLogger('DiskSpace');
  log.warn('The disk is nearly full', { megabytesLeft });
  if (!getSetting(desktopNotificationsEnabledSetting)) return;
  const body = t('notification.diskSpace.message', { megabytes: String(megabytesLeft) });
  getShell()
    .notifications.show({ title: t('notification.diskSpace.title'), body })
    .catch((error: unknown) => log.warn('Failed to notify of the full disk', error));
}
