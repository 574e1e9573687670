import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { isRecord } from '#shared/json.ts';
import { isValidUpgradeVersion } from '#shared/profile/release-version.ts';

// The install root holds the launcher and `updater.cfg`. Each release is in a directory below it that is named after its
// version.

export const WINDOWS_LANCHER_FILENAME = 'Launcher.exe';
const WINDOWS_UPDATER_FILENAME = 'Updater.exe';
const INSTALL_ROOT_MARKERS = [WINDOWS_LANCHER_FILENAME, WINDOWS_UPDATER_FILENAME, 'updater.cfg'];
const UPGRADE_VERSION_METADATA_KEY = 'devizovevUpgradeVersion';

/** Describes where and how one copy of the application is installed. */
export interface Installation {
  isPackaged: boolean;
  platform: string;
  executable: string;
  /** The directory that holds the application's package.json. */
  appPath: string;
}

/** Returns the install root, or the executable's directory where there is no separate root. */
export function getInstallRootDir(installation: Installation): string {
  const directory = path.dirname(installation.executable);
  return isInVersionDirectory(installation) ? path.dirname(directory) : directory;
}

/** Returns the install root on Windows, and the executable's directory elsewhere. */
export function getWindowsInstallRootDir(installation: Installation): string {
  return installation.platform === 'win32'
    ? getInstallRootDir(installation)
    : path.dirname(installation.executable);
}

/** Returns the program that starts the newest release, if this installation has one. */
export function getWindowsLauncher(installation: Installation): string | undefined {
  if (installation.platform !== 'win32') return undefined;
  const launcher = path.join(getWindowsInstallRootDir(installation), WINDOWS_LANCHER_FILENAME);
  return existsSync(launcher) ? launcher : undefined;
}

/** Returns the program that installs updates and measures processes, if this installation has one. */
export function getUpdaterProgram(installation: Installation): string | undefined {
  const program =
    installation.platform === 'win32'
      ? path.join(getInstallRootDir(installation), WINDOWS_UPDATER_FILENAME)
      : path.join(path.dirname(installation.executable), 'updater');
  return existsSync(program) ? program : undefined;
}

/**
 * Returns the command that starts the application together with its local services. In a packaged copy, it stays valid
 * after updates.
 */
export function getStartCommand(installation: Installation): [string, ...string[]] {
  const { platform, executable, appPath } = installation;
  const name = platform === 'win32' ? WINDOWS_LANCHER_FILENAME : 'nuvikwork';
  const launcher = path.join(getInstallRootDir(installation), name);
  if (isInVersionDirectory(installation) && existsSync(launcher)) return [launcher];
  return [executable, path.join(appPath, 'scripts/run.mjs')];
}

/** Returns the version that names the executable's directory, if it is one. */
export function readWindowsRunningVersion(installation: Installation): string | undefined {
  if (installation.platform !== 'win32') return undefined;
  const name = path.basename(path.dirname(installation.executable));
  return isInVersionDirectory(installation) && isValidUpgradeVersion(name) ? name : undefined;
}

/** Returns the version that the update system wrote into the package, if it is valid. */
export function readPackagedUpgradeVersion(installation: Installation): string | undefined {
  if (!installation.isPackaged) return undefined;
  try {
    const file = path.join(installation.appPath, 'package.json');
    const metadata: unknown = JSON.parse(readFileSync(file, 'utf8'));
    const version = isRecord(metadata) ? metadata[UPGRADE_VERSION_METADATA_KEY] : undefined;
    return isValidUpgradeVersion(version) ? version : undefined;
  } catch {
    // The caller falls back to the next source of a version.
    return undefined;
  }
}

function isInVersionDirectory({ isPackaged, executable }: Installation): boolean {
  const parent = path.dirname(path.dirname(executable));
  return isPackaged && INSTALL_ROOT_MARKERS.some((name) => existsSync(path.join(parent, name)));
}
