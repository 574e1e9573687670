import { lstat, mkdir, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { inspectContainedFile, readContainedFile } from '#main/lib/system/contained-files.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { errorCode } from '#shared/errors.ts';
import type { DashboardRepository } from './types.ts';

const cacheFolder = '.thumbnail-cache';
const pngSignature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
export const MAX_PNG_BYTES = 2 * 1024 * 1024;

type Repository = Pick<DashboardRepository, 'root' | 'transaction' | 'isReadyForThumbnail'>;

/**
 * Keeps a picture of a dashboard in place of its earlier ones. `key` names what it shows, such as the time of the data.
 * It is only a cache, so a failure is logged.
 */
export async function writeDashboardThumbnail(
  repository: Repository,
  id: string,
  key: string,
  png: Uint8Array,
  guard: () => void,
): Promise<void> {
  if (!isBoundedPng(png) || businessAdmission.isTaskExecutionBlocked()) return;
  const write = async (): Promise<void> => {
    guard();
    if (!(await repository.isReadyForThumbnail(id))) return;
    const name = cacheName(id, key);
    const directory = await cacheDirectory(repository.root, guard);
    guard();
    await writeFileAtomic(path.join(directory, name), png);
    await prune(repository.root, id, name, guard);
  };
  try {
    const admitted = (): Promise<void> => repository.transaction(write);
    await businessAdmission.run(admitted, 'profile.dashboard.thumbnail');
  } catch (error) {
    const code = errorCode(error) ?? 'cache_unavailable';
    const log = createCategoryLogger('Dashboards');
    log.warn('Failed to write dashboard thumbnail cache', { id, code });
  }
}

/** Returns the picture that was kept for the key, or null. */
export async function readDashboardThumbnail(
  { root }: Pick<Repository, 'root'>,
  id: string,
  key: string,
): Promise<Buffer | null> {
  return readBoundedPng(path.join(root, cacheFolder, cacheName(id, key)));
}

export async function readBoundedPng(file: string): Promise<Buffer | null> {
  const [directory, name] = [path.dirname(file), path.basename(file)];
  try {
    const { size } = await inspectContainedFile(directory, name);
    if (size > MAX_PNG_BYTES) return null;
    const content = await readContainedFile(directory, name, size);
    return content.length === size && isBoundedPng(content) ? content : null;
  } catch {
    return null;
  }
}

/** Removes the pictures of a dashboard except for `keepName`. */
export async function prune(
  root: string,
  id: string,
  keepName: string | undefined,
  guard: () => void,
): Promise<void> {
  const entries = await readdir(await cacheDirectory(root), { withFileTypes: true });
  for (const entry of entries) {
    const { name } = entry;
    const isOwn = name.startsWith(`${id}.`) && name.endsWith('.png') && name !== keepName;
    if (!isOwn || !(entry.isFile() || entry.isSymbolicLink())) continue;
    const directory = await cacheDirectory(root);
    guard();
    await rm(path.join(directory, name), { force: true });
  }
}

/** Returns the folder of the pictures. It is created only with `beforeCreate`, which may refuse that. */
export async function cacheDirectory(root: string, beforeCreate?: () => void): Promise<string> {
  if (!(await lstat(root)).isDirectory()) throw new Error('Invalid dashboard root');
  const directory = path.join(root, cacheFolder);
  if (beforeCreate) {
    beforeCreate();
    await mkdir(directory, { mode: 0o700 }).catch((error: unknown) => {
      if (errorCode(error) !== 'EEXIST') throw error;
    });
  }
  if (!(await lstat(directory)).isDirectory()) throw new Error('Invalid thumbnail directory');
  return directory;
}

function cacheName(id: string, key: string): string {
  return `${id}.${sha256Hex(key).slice(0, 16)}.png`;
}

function isBoundedPng(data: Uint8Array): boolean {
  const isSized = data.length >= pngSignature.length && data.length <= MAX_PNG_BYTES;
  return isSized && pngSignature.equals(data.subarray(0, pngSignature.length));
}
