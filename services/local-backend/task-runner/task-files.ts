import { randomUUID } from 'node:crypto';
import { constants, rmSync } from 'node:fs';
import { copyFile, readdir, rename, rm, stat, statfs } from 'node:fs/promises';
import path from 'node:path';
import mimeTypes from 'mime-types';
import * as z from 'zod';
import {
  assertUnmoved,
  type JudgedPath,
  resolveJudgedPath,
  withPinnedPath,
} from '#platform/system/judged-path.ts';
import { errorCode } from '#shared/errors.ts';
import { duxoFilePathSchema } from '#shared/artifact-space/records.ts';
import { readJsonFile, writePrivateFile } from '../core/private-file.ts';
import { digestFile, type FileCatalogue, type StoredFile } from '../file-store/file-catalogue.ts';
import { agentId } from '../sessions/runner.ts';
import type { TaskFolders } from './task-sandbox.ts';

/** Results lie here, in the working folder and in the file store. */
export const outputFolder = 'output';

/** Other files of the working folder are only for looking at, so very many and very large ones are left out. */
const maxWorkspaceFiles = 500;
const maxWorkspaceFileBytes = 64 * 1024 * 1024;
const skippedFolders = new Set(['node_modules', '__pycache__', 'venv']);
/** The versions of the files that were last copied into the store. */
const versionsSchema = z.record(z.string(), z.string()).catch({});
const unreadableCodes = ['ENOENT', 'EACCES', 'PATH_HAS_MOVED'];

/** Copies a file from the store into the working folder, where it replaces nothing, and returns its path. */
export async function receiveFile(
  catalogue: FileCatalogue,
  storePath: string,
  workFolder: string,
): Promise<string> {
  const source = catalogue.pathOfBlob(catalogue.require('path', storePath).blob);
  const { name, ext } = path.posix.parse(storePath);
  for (let count = 1; ; count++) {
    const target = path.join(workFolder, count === 1 ? name + ext : `${name} (${count})${ext}`);
    try {
      // An exclusive copy follows no link that the agent has put there.
      await copyFile(source, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
      return target;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
      // The user has attached the same file before.
      if (await hasSameContent(source, target)) return target;
    }
  }
}

async function hasSameContent(source: string, target: string): Promise<boolean> {
  try {
    const [before, after] = await withPinnedPath(await assertUnmoved(target), async (pinned) => {
      const [original, copy] = await Promise.all([stat(source), stat(pinned)]);
      if (!copy.isFile() || original.size !== copy.size) return [];
      return Promise.all([digestFile(source), digestFile(pinned)]);
    });
    return before !== undefined && before === after;
  } catch {
    return false;
  }
}

/**
 * Makes the store's folder agree with the working folder. Results stay in the store after the agent has deleted them,
 * and what the user has deleted there stays away until the agent changes it. The agent may still be running, so each file
 * is read only where it really lies in that folder.
 */
export async function publishFiles(
  catalogue: FileCatalogue,
  taskId: string,
  folders: Pick<TaskFolders, 'root' | 'work'>,
): Promise<void> {
  const storeFolder = storeFolderOf(taskId);
  const root = await resolveJudgedPath(folders.work);
  const results = await listFiles(root, outputFolder);
  const others = (await listFiles(root, '')).filter((file) => !isResult(file));
  const files = new Set([...results, ...others.slice(0, maxWorkspaceFiles)]);
  const versionsFile = path.join(folders.root, 'published.json');
  const published = versionsSchema.parse(readJsonFile(versionsFile));
  const versions: typeof published = {};
  for (const file of files) {
    const storePath = path.posix.join(storeFolder, file);
    if (!duxoFilePathSchema.safeParse(storePath).success) continue;
    const metadata: StoredFile['metadata'] = isResult(file) ? {} : { workspace_of: taskId };
    const maxBytes = isResult(file) ? Infinity : maxWorkspaceFileBytes;
    const copy = await copyIfChanged(catalogue, path.join(root, file), published[file], maxBytes);
    if (copy) save(catalogue, storePath, { ...copy, metadata });
    const version = copy ? versionOf(copy) : published[file];
    if (version !== undefined) versions[file] = version;
  }
  writePrivateFile(versionsFile, JSON.stringify(versions));
  await removeWorkspaceFiles(catalogue, taskId, files);
}

/** Removes a task's files from the store, except for its results and the `kept` ones. */
export async function removeWorkspaceFiles(
  catalogue: FileCatalogue,
  taskId: string,
  kept: ReadonlySet<string> = new Set(),
): Promise<void> {
  for (const file of catalogue.list()) {
    const name = path.posix.relative(storeFolderOf(taskId), file.path);
    if (file.metadata.workspace_of !== taskId || kept.has(name)) continue;
    catalogue.delete(file);
    await rm(catalogue.pathOfBlob(file.blob), { force: true });
  }
}

/** Returns the task's results in the store, by their paths in the working folder. */
export function listResults(catalogue: FileCatalogue, taskId: string): Map<string, StoredFile> {
  const results = new Map<string, StoredFile>();
  for (const stored of catalogue.list()) {
    const file = path.posix.relative(storeFolderOf(taskId), stored.path);
    if (isResult(file)) results.set(file, stored);
  }
  return results;
}

function storeFolderOf(taskId: string): string {
  return `/${agentId}/${taskId}`;
}

function isResult(file: string): boolean {
  return file.startsWith(`${outputFolder}/`);
}

/** Returns the paths of the regular files, relative to `root`. */
export async function listFiles(root: JudgedPath, folder: string): Promise<string[]> {
  const entries = await withPinnedPath(path.join(root, folder) as JudgedPath, (pinned) =>
    readdir(pinned, { withFileTypes: true }),
  ).catch(() => []);
  const files: string[] = [];
  for (const entry of entries) {
    const file = path.posix.join(folder, entry.name);
    if (entry.name.startsWith('.') || skippedFolders.has(entry.name)) continue;
    if (entry.isFile()) files.push(file);
    else if (entry.isDirectory()) files.push(...(await listFiles(root, file)));
  }
  return files;
}

type FileCopy = Pick<StoredFile, 'blob' | 'size' | 'updated_at'>;

/** Differs after a file was changed. */
function versionOf(file: Pick<StoredFile, 'size' | 'updated_at'>): string {
  return `${file.size} ${file.updated_at}`;
}

async function copyIfChanged(
  catalogue: FileCatalogue,
  file: string,
  published: string | undefined,
  maxBytes: number,
): Promise<FileCopy | undefined> {
  const blob = randomUUID();
  const target = catalogue.pathOfBlob(blob);
  // The next start removes a file of this name if the process ends during the copy.
  const partial = `${target}.${process.pid}.tmp`;
  try {
    return await withPinnedPath(file as JudgedPath, async (pinned) => {
      const state = await stat(pinned);
      const updatedAt = state.mtime.toISOString();
      const isUnchanged = published === versionOf({ size: state.size, updated_at: updatedAt });
      // Reading a pipe would wait for its writer.
      if (isUnchanged || !state.isFile() || state.size > maxBytes) return undefined;
      const { bavail, bsize } = await statfs(catalogue.folder);
      // The copy of a sparse file can be much larger than the file, and would fill the disk first.
      if (state.size > bavail * bsize)
        throw Object.assign(new Error(`${path.basename(file)} is too large`), { code: 'ENOSPC' });
      await copyFile(pinned, partial, constants.COPYFILE_FICLONE);
      await rename(partial, target);
      return { blob, size: (await stat(target)).size, updated_at: updatedAt };
    });
  } catch (error) {
    await rm(partial, { force: true });
    // The agent has moved, deleted or locked the file meanwhile.
    if (unreadableCodes.includes(errorCode(error) ?? '')) return undefined;
    throw error;
  }
}

function save(
  catalogue: FileCatalogue,
  storePath: string,
  change: FileCopy & Pick<StoredFile, 'metadata'>,
): void {
  const known = catalogue.list().find((stored) => stored.path === storePath);
  catalogue.save({
    id: randomUUID(),
    created_at: change.updated_at,
    last_accessed_at: null,
    favorited_at: null,
    ...known,
    ...change,
    path: storePath,
    mime_type: mimeTypes.lookup(storePath) || 'application/octet-stream',
    revision: (known?.revision ?? 0) + 1,
  });
  if (known) rmSync(catalogue.pathOfBlob(known.blob), { force: true });
}
