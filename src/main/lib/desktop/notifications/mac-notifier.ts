import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { buildValues } from '#shared/build-values.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** The native module that shows notifications on macOS. A build without it uses those of the shell. */
export interface MacNotifier {
  readonly isAvailable: boolean;
  queryAuthorizationStatus?: () => Promise<{
    status: string;
    badgeSetting?: string;
    alertSetting?: string;
    isEnabled?: boolean;
  }>;
}

export const missingMacNotifier: MacNotifier = { isAvailable: false };

interface Snapshot {
  notifier: MacNotifier;
  resolve: () => string;
  shellVersion: string;
  log?: CategoryLogger;
}

let isLogged = false;

/** Logs once what support needs to know about the notifier of this computer. */
export function logMacNotifierSnapshotOnce({
  notifier,
  resolve,
  shellVersion,
  log = createCategoryLogger('Notifications'),
}: Snapshot): void {
  if (isLogged) return;
  isLogged = true;
  let resolved: string;
  try {
    resolved = resolve();
  } catch (error) {
    resolved = `resolve failed: ${errorMessage(error)}`;
  }
  log.info('mac-notifier module snapshot', {
    isAvailable: notifier.isAvailable,
    platform: process.platform,
    arch: process.arch,
    shellVersion,
    isPackaged: buildValues.isPackaged,
    resolved,
  });
}
