import { randomUUID } from 'node:crypto';
import { constants, rmSync } from 'node:fs';
import { copyFile, readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import mimeTypes from 'mime-types';
import {
  assertUnmoved,
  type JudgedPath,
  resolveJudgedPath,
  withPinnedPath,
} from '#platform/system/judged-path.ts';
import { errorCode } from '#shared/errors.ts';
import { duxoFilePathSchema } from '#shared/artifact-space/records.ts';
import { digestFile, type FileCatalogue, type StoredFile } from '../file-store/file-catalogue.ts';
import { agentId } from '../sessions/runner.ts';

/** Results lie here, in the working folder and in the file store. */
export const outputFolder = 'output';

/** Other files of the working folder are only for looking at, so a task's many small ones are left out. */
const maxWorkspaceFiles = 500;
const skippedFolders = new Set(['node_modules', '__pycache__', 'venv']);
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
 * Makes the store's folder agree with the working folder. Results stay in the store after the agent has deleted them.
 * The agent may still be running, so each file is read only where it really lies in that folder.
 */
export async function publishFiles(
  catalogue: FileCatalogue,
  taskId: string,
  workFolder: string,
): Promise<void> {
  const storeFolder = storeFolderOf(taskId);
  const root = await resolveJudgedPath(workFolder);
  const results = await listFiles(root, outputFolder);
  const others = (await listFiles(root, '')).filter((file) => !isResult(file));
  const files = new Set([...results, ...others.slice(0, maxWorkspaceFiles)]);
  const published = new Map(catalogue.list().map((stored) => [stored.path, stored]));
  for (const file of files) {
    const storePath = path.posix.join(storeFolder, file);
    if (!duxoFilePathSchema.safeParse(storePath).success) continue;
    const metadata: StoredFile['metadata'] = isResult(file) ? {} : { workspace_of: taskId };
    const copy = await copyIfChanged(catalogue, path.join(root, file), published.get(storePath));
    if (copy) save(catalogue, storePath, { ...copy, metadata });
  }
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

function storeFolderOf(taskId: string): string {
  return `/${agentId}/${taskId}`;
}

function isResult(file: string): boolean {
  return file.startsWith(`${outputFolder}/`);
}

/** Returns the paths of the regular files, relative to `root`. */
async function listFiles(root: JudgedPath, folder: string): Promise<string[]> {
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

async function copyIfChanged(
  catalogue: FileCatalogue,
  file: string,
  published: StoredFile | undefined,
): Promise<FileCopy | undefined> {
  const blob = randomUUID();
  const target = catalogue.pathOfBlob(blob);
  try {
    return await withPinnedPath(file as JudgedPath, async (pinned) => {
      const state = await stat(pinned);
      const updatedAt = state.mtime.toISOString();
      const isUnchanged = published?.size === state.size && published.updated_at === updatedAt;
      // Reading a pipe would wait for its writer.
      if (isUnchanged || !state.isFile()) return undefined;
      await copyFile(pinned, target, constants.COPYFILE_FICLONE);
      return { blob, size: (await stat(target)).size, updated_at: updatedAt };
    });
  } catch (error) {
    await rm(target, { force: true });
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
