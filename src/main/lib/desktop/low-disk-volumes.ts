import { stat, statfs } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const LOW_DISK_SPACE_THRESHOLD_BYTES = 2 * 1024 ** 3;

export interface LowDiskVolume {
  volumeLabel: string;
  availableBytes: number;
}

interface Dependencies {
  stat: (file: string) => Promise<{ dev: number }>;
  statfs: (file: string) => Promise<{ bavail: number; bsize: number }>;
  paths?: Pick<typeof path, 'parse' | 'resolve'>;
  log?: Pick<CategoryLogger, 'warn'>;
}

/** Returns the volumes of the given files that are nearly full, each once. A file that cannot be inspected is skipped. */
export async function findLowDiskVolumes(
  files: readonly string[],
  dependencies: Dependencies = { stat, statfs },
): Promise<LowDiskVolume[]> {
  const { paths = path, log = createCategoryLogger('DiskSpace') } = dependencies;
  const found = new Map<string, LowDiskVolume>();
  for (const file of files.filter((each) => each !== '')) {
    try {
      const absolute = paths.resolve(file);
      const { root } = paths.parse(absolute);
      const [{ dev }, { bavail, bsize }] = await Promise.all([
        dependencies.stat(absolute),
        dependencies.statfs(absolute),
      ]);
      const key = dev === 0 ? root.toLowerCase() : String(dev);
      const availableBytes = bavail * bsize;
      if (found.has(key) || availableBytes >= LOW_DISK_SPACE_THRESHOLD_BYTES) continue;
      const volumeLabel = root.endsWith('\\') ? root.slice(0, -1) : root;
      found.set(key, { volumeLabel, availableBytes });
    } catch (error) {
      log.warn('Disk space inspection failed', { path: file, error: errorMessage(error) });
    }
  }
  return [...found.values()];
}
