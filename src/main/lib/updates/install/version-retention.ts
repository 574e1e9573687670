import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { isValidUpgradeVersion } from '#shared/profile/release-version.ts';
import { enqueueCfgWrite, readUpdaterCfg } from '../state/updater-cfg.ts';
import { runExclusively } from './updater-lock.ts';
import {
  deleteRemains,
  deleteVersionDirectory,
  getVersionDirectory,
  isVersionReady,
  revokeInstallRecord,
} from './version-directory.ts';

type VersionList = 'installingVersions' | 'pendingCleanup';

const log = createCategoryLogger('VersionRetention');

/**
 * Deletes the versions that nobody needs any more, unless an updater is at work. It never touches those in `keep`: the
 * running version and the targets of unanswered attempts. The version that the launcher starts next stays, too, and so
 * does one whose services still run a task.
 */
export async function cleanUpVersions(installRoot: string, keep: readonly string[]): Promise<void> {
  try {
    const commands = await listCommandLines();
    const running = listVersions(installRoot).filter((version) => {
      const directory = getVersionDirectory(installRoot, version) + path.sep;
      return commands.some((command) => command.includes(directory));
    });
    await runExclusively(
      installRoot,
      log,
      () => deleteUnused(installRoot, [...keep, ...running]),
      0,
    );
  } catch (error) {
    // Users cannot change an installation that belongs to the system.
    log.warn('[VersionRetention] Failed to clean up versions', { error: errorMessage(error) });
  }
}

/** Returns the command lines of all processes. */
async function listCommandLines(): Promise<string[]> {
  // Windows refuses to delete a program that runs.
  if (process.platform === 'win32') return [];
  const { exitCode, stdout, stderr, truncated } = await runProgram('ps', ['-axwwo', 'args='], {
    maxOutput: 16 * 1024 * 1024,
  });
  if (exitCode !== 0 || truncated) throw new Error(`The processes cannot be listed. ${stderr}`);
  return stdout.split('\n');
}

async function deleteUnused(installRoot: string, keep: readonly string[]): Promise<void> {
  const cfg = readUpdaterCfg(installRoot);
  // Without the file, nothing says which version the launcher needs.
  if (!cfg?.currentVersion) return;
  deleteRemains(installRoot);
  const kept = [...keep, cfg.currentVersion, cfg.stagedVersion ?? ''];
  const old = listVersions(installRoot).filter(
    (version) => !kept.includes(version) && !cfg.installingVersions?.includes(version),
  );
  const isListed =
    old.length === 0 ||
    (await enqueueCfgWrite(installRoot, (current) => ({
      ...current,
      pendingCleanup: [...new Set([...(current.pendingCleanup ?? []), ...old])],
    })));
  // A full disk has no room for the list. Versions without a record count as broken, and the last pass deletes them.
  if (!isListed) for (const version of old) revoke(installRoot, version);
  await retryPendingCleanup(installRoot, kept);
  await cleanupStaleInstalling(installRoot, kept);
  await cleanupBrokenDirs(installRoot, kept);
}

/** Deletes the versions whose deletion failed earlier. Stops at the first that fails again. */
export async function retryPendingCleanup(
  installRoot: string,
  keep: readonly string[],
): Promise<void> {
  for (const version of readRawList(installRoot, 'pendingCleanup')) {
    if (!isValidUpgradeVersion(version)) {
      await removeFromList(installRoot, 'pendingCleanup', version);
      log.warn('[VersionRetention] Removed invalid pendingCleanup entry', { version });
      continue;
    }
    if (!keep.includes(version)) {
      if (!revoke(installRoot, version)) return;
      try {
        deleteVersionDirectory(installRoot, version);
      } catch (error) {
        log.warn(
          '[VersionRetention] pendingCleanup delete failed, stop this round, retry next startup',
          { version, error: errorMessage(error) },
        );
        return;
      }
    }
    await removeFromList(installRoot, 'pendingCleanup', version);
    if (!keep.includes(version)) log.info('[VersionRetention] pendingCleanup deleted', { version });
  }
}

/** Deletes what installations have left that never completed. */
export async function cleanupStaleInstalling(
  installRoot: string,
  keep: readonly string[],
): Promise<void> {
  for (const version of readRawList(installRoot, 'installingVersions')) {
    if (!isValidUpgradeVersion(version)) {
      await removeFromList(installRoot, 'installingVersions', version);
      log.warn('[VersionRetention] Removed invalid installingVersions entry', { version });
      continue;
    }
    if (keep.includes(version)) continue;
    try {
      deleteVersionDirectory(installRoot, version);
    } catch (error) {
      await deferCleanup(installRoot, version);
      log.warn(
        '[VersionRetention] failed to clean stale installing dir, deferred to pendingCleanup',
        {
          version,
          error: errorMessage(error),
        },
      );
      return;
    }
    await removeFromList(installRoot, 'installingVersions', version);
    log.info('[VersionRetention] cleaned stale installing dir', { version });
  }
}

/** Deletes the version directories from which no application could start. */
export async function cleanupBrokenDirs(
  installRoot: string,
  keep: readonly string[],
): Promise<void> {
  const installing = readUpdaterCfg(installRoot)?.installingVersions ?? [];
  const broken = listVersions(installRoot)
    .filter((version) => ![...keep, ...installing].includes(version))
    .filter((version) => !isVersionReady(installRoot, version));
  for (const version of broken) {
    if (!revoke(installRoot, version)) return;
    try {
      deleteVersionDirectory(installRoot, version);
    } catch (error) {
      await deferCleanup(installRoot, version);
      log.warn(
        '[VersionRetention] failed to delete broken version dir, deferred to pendingCleanup',
        {
          version,
          error: errorMessage(error),
        },
      );
      return;
    }
    await removeFromList(installRoot, 'pendingCleanup', version);
    log.info('[VersionRetention] cleaned broken version dir', { version });
  }
}

function listVersions(installRoot: string): string[] {
  if (!existsSync(installRoot)) return [];
  return readdirSync(installRoot, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && isValidUpgradeVersion(entry.name))
    .map(({ name }) => name);
}

/** Returns false if the record is still there. The directory must stay then. */
function revoke(installRoot: string, version: string): boolean {
  try {
    revokeInstallRecord(installRoot, version);
    return true;
  } catch (error) {
    log.warn('[VersionRetention] Failed to revoke the install record', {
      version,
      error: errorMessage(error),
    });
    return false;
  }
}

async function deferCleanup(installRoot: string, version: string): Promise<void> {
  await enqueueCfgWrite(installRoot, (cfg) => ({
    ...cfg,
    installingVersions: (cfg.installingVersions ?? []).filter((each) => each !== version),
    pendingCleanup: [...new Set([...(cfg.pendingCleanup ?? []), version])],
  }));
}

async function removeFromList(
  installRoot: string,
  list: VersionList,
  version: unknown,
): Promise<void> {
  await enqueueCfgWrite(installRoot, (cfg) => ({
    ...cfg,
    [list]: (cfg[list] ?? []).filter((each) => each !== version),
  }));
}

/** Returns the list with its invalid entries, which `readUpdaterCfg` leaves out. */
function readRawList(installRoot: string, list: VersionList): unknown[] {
  try {
    const cfg = parseJson(readFileSync(path.join(installRoot, 'updater.cfg'), 'utf8'));
    const value = isRecord(cfg) ? cfg[list] : undefined;
    return Array.isArray(value) ? value : [];
  } catch {
    return [];
  }
}
