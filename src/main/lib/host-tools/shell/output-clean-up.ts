import type { Dirent } from 'node:fs';
import { lstat, readdir, rm } from 'node:fs/promises';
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
  /** Lists the files that may be deleted. Defaults to the ".output" files of each session. */
  collect?: (rootDirectory: string) => Promise<OutputFile[]>;
  protectedPaths?: readonly string[];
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
  collect = collectOutputFiles,
  protectedPaths = [],
  now = Date.now(),
  retentionMs = SHELL_OUTPUT_RETENTION_MS,
  maxStoreBytes = MAX_SHELL_OUTPUT_STORE_BYTES,
}: CleanUpOptions): Promise<{ deletedFiles: number; deletedBytes: number; retainedBytes: number }> {
  const files = await collect(path.resolve(rootDirectory));
  const kept = new Set(protectedPaths.map((file) => path.resolve(file)));
  let retainedBytes = files.reduce((sum, file) => sum + file.size, 0);
  let deletedFiles = 0;
  let deletedBytes = 0;
  for (const file of files.toSorted((a, b) => a.modifiedAt - b.modifiedAt)) {
    if (kept.has(file.path)) continue;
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

async function collectOutputFiles(rootDirectory: string): Promise<OutputFile[]> {
  const files = await listFiles(await listDirectories([rootDirectory]));
  return files.filter((file) => file.path.endsWith('.output'));
}

/** Lists the results that the agent SDK stored in "<project>/tool-outputs/<session>", and no other file. */
export async function collectToolOutputFiles(rootDirectory: string): Promise<OutputFile[]> {
  const folders = await listDirectories(await listDirectories([rootDirectory]));
  const stores = folders.filter((folder) => path.basename(folder) === 'tool-outputs');
  return listFiles(await listDirectories(stores));
}

function listDirectories(parents: string[]): Promise<string[]> {
  return listEntries(parents, (entry) => entry.isDirectory());
}

async function listFiles(parents: string[]): Promise<OutputFile[]> {
  const files: OutputFile[] = [];
  for (const file of await listEntries(parents, (entry) => entry.isFile())) {
    const stats = await lstat(file).catch(() => undefined);
    if (stats) files.push({ path: file, size: stats.size, modifiedAt: stats.mtimeMs });
  }
  return files;
}

/** Skips unreadable directories. Links are not followed, so nothing outside the store can be deleted. */
async function listEntries(
  parents: string[],
  accept: (entry: Dirent) => boolean,
): Promise<string[]> {
  const paths: string[] = [];
  for (const parent of parents) {
    const entries = await readdir(parent, { withFileTypes: true }).catch(() => []);
    for (const entry of entries.filter(accept)) paths.push(path.join(parent, entry.name));
  }
  return paths;
}
