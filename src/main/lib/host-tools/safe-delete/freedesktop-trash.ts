import { cp, lstat, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { homedir, userInfo } from 'node:os';
import path from 'node:path';
import { cutText } from '#shared/cut-text.ts';
import { errorCode } from '#shared/errors.ts';
import type { MoveToTrash } from './trash.ts';

/** File systems allow a name of 255 bytes, and the info file's name is longer than that of the deleted file. */
const maxNameBytes = 235;

/**
 * Creates a trash that follows the freedesktop.org layout: one in the user's data directory and one on each
 * other drive, because a move across drives is slow.
 */
export function createFreedesktopTrash(
  dataDirectory = process.env.XDG_DATA_HOME || path.join(homedir(), '.local/share'),
  findRoot = findDriveRoot,
): MoveToTrash {
  return async (target, pinned = target) => {
    await mkdir(dataDirectory, { recursive: true, mode: 0o700 });
    const { dev } = await lstat(path.dirname(target));
    if ((await lstat(dataDirectory)).dev !== dev) {
      const top = await findRoot(path.dirname(target), dev);
      const trash = path.join(top, `.Trash-${userInfo().uid}`);
      // On many drives, only an administrator may create one.
      const isUsable = await createFolders(trash).then(
        () => true,
        () => false,
      );
      if (isUsable) return moveInto(trash, pinned, path.relative(top, target));
    }
    const homeTrash = path.join(dataDirectory, 'Trash');
    await createFolders(homeTrash);
    return moveInto(homeTrash, pinned, target);
  };
}

/** Returns the highest folder on the drive of a directory. */
export async function findDriveRoot(directory: string, device: number): Promise<string> {
  const parent = path.dirname(directory);
  if (parent === directory || (await lstat(parent)).dev !== device) return directory;
  return findDriveRoot(parent, device);
}

/** Returns whether anything is at a path, also a broken link. */
export async function isTaken(place: string): Promise<boolean> {
  try {
    await lstat(place);
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}

async function createFolders(trash: string): Promise<void> {
  for (const directory of ['files', 'info'])
    await mkdir(path.join(trash, directory), { recursive: true, mode: 0o700 });
}

async function moveInto(trash: string, target: string, original: string): Promise<void> {
  const { name, note } = await reserveName(trash, path.basename(target), original);
  let isCopy: boolean;
  try {
    isCopy = await moveOrCopy(target, path.join(trash, 'files', name));
  } catch (error) {
    await rm(note, { force: true });
    throw error;
  }
  if (isCopy) await rm(target, { recursive: true });
}

/** Returns true if the target is on another drive, where it still is. */
async function moveOrCopy(target: string, place: string): Promise<boolean> {
  try {
    await rename(target, place);
    return false;
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
  }
  try {
    await cp(target, place, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true });
    return true;
  } catch (error) {
    await rm(place, { recursive: true, force: true });
    throw error;
  }
}

/** Creating the info file exclusively reserves the name in the trash. Other programs may have left files without one. */
async function reserveName(
  trash: string,
  baseName: string,
  original: string,
): Promise<{ name: string; note: string }> {
  // Restoring uses the address, so the name in the trash may be shorter. A Chinese character takes three bytes.
  const stem = Buffer.byteLength(baseName) > maxNameBytes ? cutText(baseName, 70) : baseName;
  const address = original.split(path.sep).map(encodeURIComponent).join('/');
  const now = new Date();
  const localTime = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString();
  const text = `[Trash Info]\nPath=${address}\nDeletionDate=${localTime.slice(0, 19)}\n`;
  for (let number = 1; ; number += 1) {
    const name = number === 1 ? stem : `${stem}.${number}`;
    if (await isTaken(path.join(trash, 'files', name))) continue;
    const note = path.join(trash, 'info', `${name}.trashinfo`);
    try {
      await writeFile(note, text, { flag: 'wx', mode: 0o600 });
      return { name, note };
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
}
