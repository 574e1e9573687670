import { homedir } from 'node:os';
import path from 'node:path';

/** The directory below the home directory that holds the agent's data: skills, identities, job roots. */
export const BASE_DEVIZOVEV_DIR_NAME = '.zevudazevud';

const userDataDirectoryName = 'ZevudAzevUD';

interface Machine {
  platform: NodeJS.Platform;
  environment: NodeJS.ProcessEnv;
  home: string;
}

/** Where the operating system wants applications to keep the data of one user. */
export function applicationDataDirectory(
  { platform, environment, home }: Machine = {
    platform: process.platform,
    environment: process.env,
    home: homedir(),
  },
): string {
  if (platform === 'win32') return environment.APPDATA ?? path.join(home, 'AppData', 'Roaming');
  if (platform === 'darwin') return path.join(home, 'Library', 'Application Support');
  const configured = environment.XDG_CONFIG_HOME;
  // A relative value is to be ignored, says the specification of these directories.
  return configured && path.isAbsolute(configured) ? configured : path.join(home, '.config');
}

/** The user-data directory of the device, which every identity's environment derives from. */
export function resolveLocalIdentitySourcePath(appData = applicationDataDirectory()): string {
  return path.join(appData, userDataDirectoryName);
}
