import { readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { StoreWriteLock } from '#main/lib/apps/packages/store/write-lock.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { type UpdaterCfg, updaterCfgSchema } from '#shared/updates/updater-cfg.ts';
import { replaceFileFlushed } from './flushed-files.ts';

const log = createCategoryLogger('NativeUpdater');

/** Returns undefined if the install root has no readable `updater.cfg`. */
export function readUpdaterCfg(installRoot: string): UpdaterCfg | undefined {
  try {
    return parseCfg(readFileSync(cfgPathOf(installRoot), 'utf8'));
  } catch {
    return undefined;
  }
}

/**
 * Replaces `updater.cfg` and returns true. On failure it logs a warning, passes the reason to `onFailure`, keeps the
 * previous file and returns false.
 */
export function writeUpdaterCfgAtomic(
  installRoot: string,
  cfg: UpdaterCfg,
  onFailure?: (error: unknown) => void,
): boolean {
  const cfgPath = cfgPathOf(installRoot);
  try {
    replaceFileFlushed(cfgPath, JSON.stringify(cfg, null, 2));
    return true;
  } catch (error) {
    log.warn('[NativeUpdater] Failed to write updater.cfg', {
      cfgPath,
      error: errorMessage(error),
    });
    onFailure?.(error);
    try {
      rmSync(`${cfgPath}.tmp`, { force: true });
    } catch {
      // The next write replaces it.
    }
    return false;
  }
}

const locks = new Map<string, StoreWriteLock>();

/**
 * Applies one change after all earlier ones, also those of the updater, which is another process. Returns false if the
 * file could not be written, and passes the reason to `onFailure`.
 */
export async function enqueueCfgWrite(
  installRoot: string,
  mutate: (cfg: UpdaterCfg) => UpdaterCfg,
  onFailure?: (error: unknown) => void,
): Promise<boolean> {
  let lock = locks.get(installRoot);
  if (!lock) {
    lock = new StoreWriteLock(path.join(installRoot, '.updater.cfg.lock'), log);
    locks.set(installRoot, lock);
  }
  try {
    return await lock.run(async () => {
      let cfg: UpdaterCfg = {};
      try {
        cfg = parseCfg(readFileSync(cfgPathOf(installRoot), 'utf8')) ?? {};
      } catch (error) {
        // A file that only cannot be read at the moment must keep its values.
        if (errorCode(error) !== 'ENOENT') throw error;
      }
      return writeUpdaterCfgAtomic(installRoot, mutate(cfg), onFailure);
    });
  } catch (error) {
    log.warn('[NativeUpdater] Failed to write updater.cfg', {
      cfgPath: cfgPathOf(installRoot),
      error: errorMessage(error),
    });
    onFailure?.(error);
    return false;
  }
}

function parseCfg(text: string): UpdaterCfg | undefined {
  return updaterCfgSchema.safeParse(parseJson(text)).data;
}

function cfgPathOf(installRoot: string): string {
  return path.join(installRoot, 'updater.cfg');
}
