import { lstat, readdir, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { CodedError, errorCode } from '#shared/errors.ts';
import { isAwarenessArchiveContentPath, isRolloutMemoryFile } from '#shared/memory/memory-files.ts';

export interface ArchiveEntry {
  name: string;
  bytes: Buffer;
}

interface Limits {
  fileBytes: number;
  totalBytes: number;
  files: number;
}

const AWARENESS_FILE_MAX_CONTENT_BYTES = 4 * 1024 * 1024;
const MAX_BYTES = 256 * 1024 * 1024;
/** Enough for fifty years of daily notes. */
const MAX_FILES = 20_000;
const defaultLimits: Limits = {
  fileBytes: AWARENESS_FILE_MAX_CONTENT_BYTES,
  totalBytes: MAX_BYTES,
  files: MAX_FILES,
};

/**
 * Reads an agent's persona, instructions and memory. Throws for links and other special files, because their target
 * may not be the user's memory.
 */
export async function readContents(
  awarenessDir: string,
  localMemoryDir = awarenessDir,
  limits = defaultLimits,
): Promise<ArchiveEntry[]> {
  const entries: ArchiveEntry[] = [];
  let totalBytes = 0;
  const walk = async (
    directory: string,
    prefix: string,
    accepts: (name: string) => boolean,
  ): Promise<void> => {
    for (const entry of await listDirectory(directory)) {
      const name = prefix + entry.name;
      if (entry.isDirectory() && name === 'memory' && isAwarenessArchiveContentPath('memory/')) {
        await walk(path.join(directory, name), 'memory/', accepts);
        continue;
      }
      if (!isAwarenessArchiveContentPath(name) || !accepts(name)) continue;
      if (!entry.isFile()) throw new Error('Unsafe memory archive entry');
      const file = path.join(directory, entry.name);
      const { size } = await stat(file);
      totalBytes += size;
      if (
        size > limits.fileBytes ||
        totalBytes > limits.totalBytes ||
        entries.length >= limits.files
      ) {
        const message = 'Memory archive exceeds size limit';
        throw new CodedError('MEMORY_FILE_TOO_LARGE', { message });
      }
      entries.push({ name, bytes: await readFile(file) });
    }
  };
  if (awarenessDir === localMemoryDir) {
    await walk(awarenessDir, '', () => true);
  } else {
    await walk(awarenessDir, '', (name) => !isRolloutMemoryFile(name));
    await walk(localMemoryDir, '', isRolloutMemoryFile);
  }
  return entries;
}

async function listDirectory(directory: string) {
  try {
    if ((await lstat(directory)).isSymbolicLink()) throw new Error('Unsafe memory archive symlink');
    return await readdir(directory, { withFileTypes: true });
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}
