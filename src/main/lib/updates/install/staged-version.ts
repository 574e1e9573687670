import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { enqueueCfgWrite, readUpdaterCfg } from '../state/updater-cfg.ts';
import { runExclusively } from './updater-lock.ts';
import { isVersionReady } from './version-directory.ts';

const log = createCategoryLogger('NativeUpdater');

/** Returns the version that the next start will run, or null if it is the running one. */
export function resolveStagedVersion({
  installRoot,
  runningVersion,
  readyVersion,
  platform = process.platform,
}: {
  installRoot: string;
  runningVersion: string;
  /** What this process knows to be downloaded. */
  readyVersion: string | null;
  platform?: string;
}): string | null {
  const cfg = readUpdaterCfg(installRoot);
  // On macOS, the version becomes the current one only when the application has quit.
  const version = platform === 'darwin' ? cfg?.stagedVersion : cfg?.currentVersion;
  const isStaged =
    version !== undefined &&
    version !== runningVersion &&
    !cfg?.installingVersions?.includes(version) &&
    isVersionReady(installRoot, version);
  if (isStaged) return version;
  return platform === 'win32' ? null : readyVersion;
}

/** Makes the next start run the running version again. Returns false, and changes nothing, if that is not possible. */
export async function unstageVersion(
  installRoot: string,
  runningVersion: string,
): Promise<boolean> {
  const unstage = async (): Promise<boolean> =>
    // Its files may be gone, although it still runs.
    isVersionReady(installRoot, runningVersion) &&
    enqueueCfgWrite(installRoot, (cfg) => ({
      ...cfg,
      currentVersion: runningVersion,
      stagedVersion: undefined,
    }));
  try {
    return (await runExclusively(installRoot, log, unstage)) ?? false;
  } catch (error) {
    // Users cannot change an installation that belongs to the system.
    log.warn('[NativeUpdater] Failed to keep the running version', {
      error: errorMessage(error),
    });
    return false;
  }
}
