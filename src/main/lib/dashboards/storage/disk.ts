import { mkdir, open, rm } from 'node:fs/promises';
import { renameWithRetry } from '#platform/system/rename-retry.ts';

/** The changes that publications make. Tests stop at each of them, as a crash would. */
export interface DashboardDisk {
  /** Creates a private folder with its parents, unless it exists. */
  createDirectory: (directory: string) => Promise<void>;
  /** Creates a private file and flushes it. Throws if it exists. */
  createFile: (file: string, data: string | Uint8Array) => Promise<void>;
  rename: (from: string, to: string) => Promise<void>;
  /** Removes a file or folder, if it exists. */
  remove: (entry: string) => Promise<void>;
}

export const localDisk: DashboardDisk = {
  async createDirectory(directory) {
    await mkdir(directory, { recursive: true, mode: 0o700 });
  },
  async createFile(file, data) {
    const handle = await open(file, 'wx', 0o600);
    try {
      await handle.writeFile(data);
      await handle.sync();
    } finally {
      await handle.close();
    }
  },
  rename: (from, to) => renameWithRetry(from, to),
  remove: (entry) => rm(entry, { recursive: true, force: true, maxRetries: 3 }),
};
