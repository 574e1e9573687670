import { readUpdaterCfg } from '../state/updater-cfg.ts';
import { isVersionReady } from './version-directory.ts';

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
