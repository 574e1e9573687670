import { randomUUID } from 'node:crypto';
import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import { syncDirectory } from '#main/lib/system/atomic-file.ts';
import {
  ContainedReadError,
  listContainedFiles,
  readContainedFile,
} from '#main/lib/system/contained-files.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { resolveJudgedPath } from '#platform/system/judged-path.ts';
import { errorCode } from '#shared/errors.ts';
import type { DashboardDisk } from './disk.ts';
import { DashboardStorageError } from './errors.ts';
import {
  DASHBOARD_CLIENT_METADATA_FILE,
  DASHBOARD_REGISTRY_DIRECTORY,
  DASHBOARD_SETTINGS_FILE,
  isHostPath,
  MAX_JSON_BYTES,
  MAX_SNAPSHOT_BYTES,
} from './layout.ts';
import type { DashboardStorageCode, DashboardStorageGuard } from './types.ts';

/** The guard of a running operation, with the disk that it may change. */
export interface StorageContext extends DashboardStorageGuard {
  disk: DashboardDisk;
}

/** A file that becomes current together with the published folder. */
interface Companion {
  from: string;
  to: string;
}

const maxFiles = 2000;
/** Also counts hidden files, which are not published. */
const maxListedFiles = 10_000;
const maxTotalBytes = 256 * 1024 * 1024;
const uuid = String.raw`([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})`;
const asideName = new RegExp(`^\\.${uuid}\\.old-${uuid}$`);
const stagedRecordName = new RegExp(`^\\.${uuid}\\.json-${uuid}$`);
const leftoverName = new RegExp(`^\\.(?:new|trash)-${uuid}$`);

/** Returns the disk for one change. Throws if the identity is no longer active or a migration moves its data. */
export function writableDisk({ assertActive, disk }: StorageContext): DashboardDisk {
  assertActive();
  businessAdmission.assertAvailable();
  return disk;
}

/** Throws unless the path is a folder that no link leads to or, with `allowMissing`, could become one. */
export async function checkedDirectories(
  directory: string,
  code: DashboardStorageCode,
  allowMissing = false,
): Promise<void> {
  if (!path.isAbsolute(directory)) throw new DashboardStorageError(code, '目录必须是绝对路径');
  try {
    const isReal = (await resolveJudgedPath(directory)) === path.resolve(directory);
    if (isReal && (await lstat(directory)).isDirectory()) return;
  } catch (error) {
    if (errorCode(error) === 'ENOENT' && allowMissing) return;
  }
  throw new DashboardStorageError(code, '目录不可用或包含软链接');
}

/** Reads a file of at most `limit` bytes that no link leads to. */
export async function readBytes(
  file: string,
  limit: number,
  code: DashboardStorageCode,
): Promise<Buffer> {
  const directory = path.dirname(file);
  await checkedDirectories(directory, code, true);
  try {
    const content = await readContainedFile(directory, path.basename(file), limit);
    await checkedDirectories(directory, code);
    return content;
  } catch (error) {
    throw await toStorageError(error, file, code);
  }
}

/** Writes a new file beside its target, for `publish` or a rename to put in place. Returns its path. */
export async function stageJson(
  target: string,
  value: unknown,
  context: StorageContext,
): Promise<string> {
  const staged = path.join(path.dirname(target), `.${path.basename(target)}-${randomUUID()}`);
  await writableDisk(context).createDirectory(path.dirname(target));
  try {
    await writableDisk(context).createFile(staged, `${JSON.stringify(value, null, 2)}\n`);
    context.assertActive();
    return staged;
  } catch (error) {
    await context.disk.remove(staged);
    throw error;
  }
}

/** Returns false for hidden files and those without an ending. A page needs none, and Git would take settings from some. */
function isPageFile(file: string): boolean {
  return !/(?:^|\/)\./.test(file) && path.extname(file) !== '';
}

/**
 * Copies what a folder publishes to a new one, without the application's own files and those that no page has. `convert` may
 * replace a file's content. Returns the copied files.
 */
export async function stageArtifact(
  source: string,
  stage: string,
  context: StorageContext,
  convert = (_file: string, data: Buffer): string | Uint8Array => data,
): Promise<{ path: string; size: number }[]> {
  const code = 'invalid_artifact';
  await checkedDirectories(source, code);
  const found = await listContainedFiles(source, maxListedFiles).catch(async (error: unknown) => {
    throw await toStorageError(error, source, code);
  });
  const files = Array.from(found, ([file, size]) => ({ path: file, size })).filter(
    (file) => !isHostPath(file.path) && isPageFile(file.path),
  );
  const total = files.reduce((sum, { size }) => sum + size, 0);
  if (files.length > maxFiles || total > maxTotalBytes) throw limitExceeded();
  const folders = new Set(files.map((file) => path.dirname(path.join(stage, file.path))));
  for (const folder of new Set([stage, ...folders])) {
    await writableDisk(context).createDirectory(folder);
  }
  for (const file of files) {
    const data = await readBytes(path.join(source, file.path), MAX_SNAPSHOT_BYTES, code);
    await writableDisk(context).createFile(path.join(stage, file.path), convert(file.path, data));
  }
  await Promise.all(Array.from(folders, (folder) => syncDirectory(folder)));
  return files;
}

/**
 * Makes the staged folder the target, and the companion's file current with it. With `replace`, the application's own
 * files move on to the new folder. A failure leaves the old state, and `recoverPublications` puts a crash right.
 */
export async function publish(
  stage: string,
  target: string,
  replace: boolean,
  companion: Companion | undefined,
  context: StorageContext,
): Promise<void> {
  const code = 'invalid_artifact';
  const parent = path.dirname(target);
  writableDisk(context);
  await checkedDirectories(parent, code);
  await checkedDirectories(stage, code);
  if (replace) {
    await checkedDirectories(target, code);
    await copyHostFiles(target, stage, context);
  } else if (await entryExists(target)) {
    throw new DashboardStorageError('invalid_output', '发布目录已存在');
  }
  // The record and the old folder share an id, by which a recovery knows that they belong together.
  const change = companion?.from.slice(-36) ?? randomUUID();
  const aside = path.join(parent, `.${path.basename(target)}.old-${change}`);
  const done: (readonly [from: string, to: string])[] = [];
  const move = async (from: string, to: string): Promise<void> => {
    await writableDisk(context).rename(from, to);
    done.push([from, to]);
  };
  try {
    if (replace) await move(target, aside);
    await move(stage, target);
    if (companion) await move(companion.from, companion.to);
  } catch (error) {
    // The next operation puts right what cannot be undone now.
    for (const [from, to] of done.toReversed()) {
      await context.disk.rename(to, from).catch(() => {});
    }
    throw error;
  }
  await syncDirectory(parent);
  if (companion) await syncDirectory(path.dirname(companion.to));
  // The next operation tries again.
  if (replace) await discard(aside, context.disk).catch(() => {});
}

/** Removes a folder of the root. A crash leaves nothing that could be taken for a dashboard. */
export async function discard(directory: string, disk: DashboardDisk): Promise<void> {
  const trash = path.join(path.dirname(directory), `.trash-${randomUUID()}`);
  await disk.rename(directory, trash);
  await disk.remove(trash);
}

/**
 * Finishes or undoes the publications that a crash has interrupted, so that each dashboard is the old or the new one.
 * Only for the holder of the root's lock, who knows that none is running.
 */
export async function recoverPublications(root: string, disk: DashboardDisk): Promise<void> {
  const registry = path.join(root, DASHBOARD_REGISTRY_DIRECTORY);
  const names = await listNames(root);
  const records = await listNames(registry);
  const placeRecord = (staged: string, id: string) =>
    disk.rename(path.join(registry, staged), path.join(registry, `${id}.json`));
  const placed = new Set<string>();

  for (const name of names) {
    const [, id, change] = asideName.exec(name) ?? [];
    if (!id) continue;
    const aside = path.join(root, name);
    if (!names.has(id)) {
      await disk.rename(aside, path.join(root, id));
      continue;
    }
    const record = `.${id}.json-${change}`;
    if (records.has(record)) await placeRecord(record, id);
    placed.add(record);
    await discard(aside, disk);
  }
  for (const name of records) {
    const [, id] = stagedRecordName.exec(name) ?? [];
    if (!id || placed.has(name)) continue;
    // A new dashboard gets its record last.
    const isNew = names.has(id) && !records.has(`${id}.json`);
    await (isNew ? placeRecord(name, id) : disk.remove(path.join(registry, name)));
  }
  for (const name of names) {
    if (leftoverName.test(name)) await disk.remove(path.join(root, name));
  }
}

/** Returns whether there is anything at the path, even a broken link. */
export async function entryExists(entry: string): Promise<boolean> {
  try {
    await lstat(entry);
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}

async function copyHostFiles(from: string, to: string, context: StorageContext): Promise<void> {
  for (const name of [DASHBOARD_CLIENT_METADATA_FILE, DASHBOARD_SETTINGS_FILE]) {
    const file = path.join(from, name);
    if (!(await entryExists(file))) continue;
    const data = await readBytes(file, MAX_JSON_BYTES, 'invalid_artifact');
    await writableDisk(context).createFile(path.join(to, name), data);
  }
  await syncDirectory(to);
}

/** Returns nothing for a link, behind which other data lies. */
async function listNames(directory: string): Promise<Set<string>> {
  try {
    return new Set((await lstat(directory)).isDirectory() ? await readdir(directory) : []);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return new Set();
    throw error;
  }
}

async function toStorageError(
  error: unknown,
  file: string,
  code: DashboardStorageCode,
): Promise<unknown> {
  if (!(error instanceof ContainedReadError)) return error;
  if (error.code === 'too_large') return limitExceeded();
  // A regular file is refused only if somebody has exchanged it during the read.
  const found = await lstat(file).catch(() => undefined);
  const message = found?.isFile() ? '文件在读取期间发生变化' : '文件不可用或包含软链接';
  return new DashboardStorageError(code, message, error);
}

function limitExceeded(): DashboardStorageError {
  return new DashboardStorageError('artifact_limit_exceeded', '看板文件超过大小上限');
}
