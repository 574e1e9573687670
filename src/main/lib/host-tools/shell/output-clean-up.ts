import { readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const day = 24 * 60 * 60_000;
const SHELL_OUTPUT_RETENTION_MS = 14 * day;
const MAX_SHELL_OUTPUT_STORE_BYTES = 1024 ** 3;

interface CleanUpOptions {
  /** Holds the long outputs of commands, which the agent reads piece by piece. */
  rootDirectory: string;
  log: CategoryLogger;
  now?: number;
  retentionMs?: number;
  maxStoreBytes?: number;
}

interface OutputFile {
  path: string;
  size: number;
  modifiedAt: number;
}

/** Deletes outputs that are old, and then the oldest until the others fit. */
export async function cleanupShellOutputStore({
  rootDirectory,
  log,
  now = Date.now(),
  retentionMs = SHELL_OUTPUT_RETENTION_MS,
  maxStoreBytes = MAX_SHELL_OUTPUT_STORE_BYTES,
}: CleanUpOptions): Promise<{ deletedFiles: number; deletedBytes: number; retainedBytes: number }> {
  const files = await collectOutputFiles(rootDirectory);
  let retainedBytes = files.reduce((sum, file) => sum + file.size, 0);
  let deletedFiles = 0;
  let deletedBytes = 0;
  for (const file of files.toSorted((a, b) => a.modifiedAt - b.modifiedAt)) {
    if (file.modifiedAt >= now - retentionMs && retainedBytes <= maxStoreBytes) break;
    try {
      await rm(file.path, { force: true });
      retainedBytes -= file.size;
      deletedBytes += file.size;
      deletedFiles += 1;
    } catch (error) {
      log.warn('Failed to delete shell output', { path: file.path, error: errorMessage(error) });
    }
  }
  return { deletedFiles, deletedBytes, retainedBytes };
}

/** Follows no links, so nothing outside can be deleted. What cannot be read is left alone. */
async function collectOutputFiles(rootDirectory: string): Promise<OutputFile[]> {
  const entries = await readdir(rootDirectory, { recursive: true, withFileTypes: true }).catch(
    () => [],
  );
  const files = await Promise.all(
    entries
      .filter((entry) => entry.isFile())
      .map(async (entry): Promise<OutputFile[]> => {
        const file = path.join(entry.parentPath, entry.name);
        const facts = await stat(file).catch(() => undefined);
        return facts ? [{ path: file, size: facts.size, modifiedAt: facts.mtimeMs }] : [];
      }),
  );
  return files.flat();
}
