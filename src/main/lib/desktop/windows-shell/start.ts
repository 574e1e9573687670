import { createHash } from 'node:crypto';
import path from 'node:path';
import { getChannelDisplayName } from '#main/lib/config/channel-constants.ts';
import { APP_ID, getInstallation } from '#main/lib/config/release.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { WindowsAppRegistration } from './app-registration.ts';
import { createShortcutFiles } from './shortcut-files.ts';

/** Registers an installed copy with Windows and repairs the shortcuts of earlier versions. */
export async function registerWithWindows(): Promise<void> {
  const shortcuts = createShortcutFiles(runProgram);
  const registration = new WindowsAppRegistration({
    appId: APP_ID,
    name: getChannelDisplayName(),
    installation: getInstallation(),
    environment: process.env,
    desktopDirectory: await shortcuts.findDesktop().catch(() => undefined),
    iconPath: path.join(applicationDirectory(), 'resources/window-icon.ico'),
    shortcuts,
    runProgram,
    log: createCategoryLogger('WindowsShell'),
  });
  await registration.registerApplicationIcon();
  await registration.registerShortcuts(toClassId(APP_ID));
}

/** Derives the class id of the notification activator, so that each channel has its own and keeps it. */
function toClassId(appId: string): string {
  const digest = createHash('sha256').update(`notification-activator:${appId}`).digest('hex');
  const [, ...groups] = /^(.{8})(.{4})(.{3})(.{3})(.{12})/.exec(digest.toUpperCase())!;
  const [first, second, third, fourth, last] = groups;
  return `{${first}-${second}-8${third}-8${fourth}-${last}}`;
}
