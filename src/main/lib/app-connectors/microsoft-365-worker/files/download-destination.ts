import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { downloadToFile } from '#main/lib/system/bounded-body.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { choosePartialFile, placeNewFile } from '#main/lib/system/place-new-file.ts';
import { assertUnmoved, resolveJudgedPath, withPinnedPath } from '#platform/system/judged-path.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { errorCode } from '#shared/errors.ts';
import { sanitizeFileName } from '../../worker-kit/file-names.ts';

export interface DownloadRequest {
  /** The file to write. */
  localPath?: string;
  /** The folder in which the file keeps its name. */
  outputDir?: string;
  conflictBehavior?: 'rename' | 'replace' | 'fail';
  fileName?: string;
  driveItemId: string;
}

const maxDownloadBytes = 4 * 1024 ** 3;

/** Returns the absolute path to which an item is written. */
export async function resolveDownloadDestination(
  { localPath, outputDir, conflictBehavior = 'rename', fileName, driveItemId }: DownloadRequest,
  { name }: { name?: string | null },
  getDownloadsDir: () => Promise<string>,
): Promise<string> {
  if (localPath && outputDir) throw new Error('Use either localPath or outputDir, not both');
  let destination: string;
  if (localPath) {
    if (!path.isAbsolute(localPath)) throw new Error('localPath must be an absolute path');
    destination = path.normalize(localPath);
  } else {
    const directory = outputDir ?? (await getDownloadsDir());
    if (!path.isAbsolute(directory)) throw new Error('outputDir must be an absolute path');
    destination = path.join(directory, sanitizeFileName(fileName || name || driveItemId));
  }
  if (conflictBehavior === 'replace' || !(await pathExists(destination))) return destination;
  if (conflictBehavior === 'fail') throw new Error('Destination file already exists');
  return findFreeVariant(destination);
}

/** Writes the response to the destination and returns its path. Leaves no partial file behind. */
export async function saveDownload(
  response: Response,
  request: DownloadRequest,
  item: { name?: string | null },
  getDownloadsDir: () => Promise<string>,
): Promise<string> {
  const destination = await resolveDownloadDestination(request, item, getDownloadsDir);
  const parent = path.dirname(destination);
  await mkdir(parent, { recursive: true });
  // The user has approved a named place by its real path. The downloads folder may be a link.
  const isNamed = request.localPath !== undefined || request.outputDir !== undefined;
  const directory = await (isNamed ? assertUnmoved(parent) : resolveJudgedPath(parent));
  const save = (pinned: string): Promise<string> =>
    saveInto(pinned, path.basename(destination), response, request);
  return path.join(parent, await withPinnedPath(directory, save));
}

/** Returns the name that the file has got. */
async function saveInto(
  directory: string,
  name: string,
  response: Response,
  { conflictBehavior }: DownloadRequest,
): Promise<string> {
  const destination = path.join(directory, name);
  // The file gets its name only when it is complete, because the worker may end before.
  const partial = await choosePartialFile(directory);
  try {
    await downloadToFile(response, partial, { maxBytes: maxDownloadBytes });
    if (conflictBehavior !== 'replace') {
      const file = await placeUnderFreeName(partial, destination, conflictBehavior === 'fail');
      return path.basename(file);
    }
    await renameWithRetry(partial, destination);
    return name;
  } finally {
    // On Windows, a virus scanner may still hold it. The download has ended all the same.
    await rm(partial, { force: true }).catch(() => {});
  }
}

/** Another download may have taken the name since it was chosen. */
async function placeUnderFreeName(
  source: string,
  destination: string,
  mustKeepName: boolean,
): Promise<string> {
  for (let file = destination; ; file = await findFreeVariant(destination)) {
    try {
      await placeNewFile(source, file);
      return file;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
      if (mustKeepName) throw new Error('Destination file already exists', { cause: error });
    }
  }
}

async function findFreeVariant(file: string): Promise<string> {
  const { dir, name, ext } = path.parse(file);
  for (let count = 1; ; count++) {
    const variant = path.join(dir, `${name} (${count})${ext}`);
    if (!(await pathExists(variant))) return variant;
  }
}
