import { homedir } from 'node:os';
import path from 'node:path';
import { getStartCommand, getWindowsLauncher } from '#main/lib/config/install-layout.ts';
import { getInstallation } from '#main/lib/config/release.ts';
import { setSetting } from '#main/lib/data/settings/settings.ts';
import { deepLinks } from '#main/lib/desktop/deep-links/deep-links.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { AutoLaunch } from './auto-launch.ts';
import { autoLaunchSetting } from './auto-launch-setting.ts';
import { WindowsLoginItems } from './windows-login-items.ts';

let autoLaunch: AutoLaunch | undefined;

/** Returns the registration of this copy of the application. */
export function getAutoLaunch(): AutoLaunch {
  const home = homedir();
  const installation = getInstallation();
  const [execPath, ...startArguments] = getStartCommand(installation);
  autoLaunch ??= new AutoLaunch({
    platform: process.platform,
    isPackaged: installation.isPackaged,
    home,
    configHome: process.env.XDG_CONFIG_HOME || path.join(home, '.config'),
    env: process.env,
    execPath,
    startArguments,
    id: deepLinks.scheme,
    windowsLauncher: () => getWindowsLauncher(installation),
    windowsLoginItems: new WindowsLoginItems({
      runProgram,
      log: createCategoryLogger('AutoLaunch'),
    }),
  });
  return autoLaunch;
}

/** Throws, and stores nothing, if the system refuses. */
export async function setAutoLaunchEnabled(isEnabled: boolean): Promise<void> {
  await getAutoLaunch().setRegistered(isEnabled);
  setSetting(autoLaunchSetting, isEnabled);
}
