import { type Dirent, existsSync, readdirSync, rmSync, type Stats, statSync } from 'node:fs';
import path from 'node:path';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { channelMediaDirectory } from './channel-media.ts';

const day = 24 * 60 * 60_000;
/** A question about a picture of last week can still be answered. */
export const defaultMediaAgeMs = 14 * day;

interface Deps {
  /** Returns the directory that holds one directory per channel. */
  getRoot: () => string;
  now: () => number;
  log: CategoryLogger;
}

/** Deletes the old files of messages. They are working copies: the platform keeps the originals. */
export class ChannelMediaStore {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the number of deleted files. Subdirectories are left alone. */
  cleanupChannelMedia(
    channelName: string,
    maxAgeMs = defaultMediaAgeMs,
    root = this.#deps.getRoot(),
  ): number {
    const directory = channelMediaDirectory(root, channelName);
    if (!existsSync(directory)) return 0;
    const oldest = this.#deps.now() - maxAgeMs;
    let count = 0;
    const failureMessage = 'Media cleanup error';
    for (const { file, stats } of this.#listFiles(directory, failureMessage)) {
      if (stats.mtimeMs < oldest && remove(file)) count += 1;
    }
    if (count > 0) this.#deps.log.info('Media files cleaned', { channelName, count });
    return count;
  }

  /** Returns the number of deleted files of every channel that had any. */
  cleanupAllChannelMedia(
    maxAgeMs = defaultMediaAgeMs,
    root = this.#deps.getRoot(),
  ): Record<string, number> {
    if (!existsSync(root)) return {};
    const counts: Record<string, number> = {};
    for (const entry of this.#list(root, 'All channel media cleanup error')) {
      if (!entry.isDirectory()) continue;
      try {
        const count = this.cleanupChannelMedia(entry.name, maxAgeMs, root);
        if (count > 0) counts[entry.name] = count;
      } catch {
        // A directory with another kind of name belongs to no channel.
      }
    }
    return counts;
  }

  getChannelMediaStats(channelName: string): { fileCount: number; totalSize: number } {
    const directory = channelMediaDirectory(this.#deps.getRoot(), channelName);
    const statistics = { fileCount: 0, totalSize: 0 };
    if (!existsSync(directory)) return statistics;
    for (const { stats } of this.#listFiles(directory, 'Failed to list the media of a channel')) {
      statistics.fileCount += 1;
      statistics.totalSize += stats.size;
    }
    return statistics;
  }

  #listFiles(directory: string, failureMessage: string): { file: string; stats: Stats }[] {
    return this.#list(directory, failureMessage).flatMap((entry) => {
      const file = path.join(directory, entry.name);
      const stats = entry.isFile() ? inspect(file) : undefined;
      return stats ? [{ file, stats }] : [];
    });
  }

  #list(directory: string, failureMessage: string): Dirent[] {
    try {
      return readdirSync(directory, { withFileTypes: true });
    } catch (error) {
      this.#deps.log.warn(failureMessage, { error: errorMessage(error) });
      return [];
    }
  }
}

/** Returns undefined if the file is gone or cannot be read. */
function inspect(file: string): Stats | undefined {
  try {
    return statSync(file);
  } catch {
    return undefined;
  }
}

function remove(file: string): boolean {
  try {
    rmSync(file);
    return true;
  } catch {
    return false;
  }
}
