import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { findUserFolder } from '#platform/system/user-folder.ts';
import type { FileRequest, FolderEntry, FolderListing } from '../page/file-dialog.ts';
import { translate } from '../texts.ts';

/** Lists a folder, or a file's folder with the file selected. Throws an error with a user-facing message. */
export async function listFolder(target: string, language: string): Promise<FolderListing> {
  try {
    const resolved = path.resolve(target);
    const isFolder = (await stat(resolved)).isDirectory();
    const folder = isFolder ? resolved : path.dirname(resolved);
    const names = (await readdir(folder)).filter((name) => !name.startsWith('.'));
    const time = new Intl.DateTimeFormat(language, { dateStyle: 'medium', timeStyle: 'short' });
    const entries = await Promise.all(names.map((name) => describe(path.join(folder, name), time)));
    return {
      path: folder,
      parent: path.dirname(folder),
      entries: entries.filter((entry) => entry !== undefined).toSorted(byKindAndName),
      selected: isFolder ? undefined : path.basename(resolved),
    };
  } catch (cause) {
    throw new Error(translate(language, 'shell.unreadable'), { cause });
  }
}

/** Returns the path itself or, if it no longer exists, its nearest existing parent. */
export async function findRemaining(target: string): Promise<string> {
  const resolved = path.resolve(target);
  const isThere = await stat(resolved).catch(() => undefined);
  const parent = path.dirname(resolved);
  return isThere || parent === resolved ? resolved : findRemaining(parent);
}

export async function createFolder(folder: string): Promise<void> {
  await mkdir(path.resolve(folder), { recursive: true });
}

/** Returns the user's standard folders that exist. */
export async function findPlaces(language: string): Promise<FileRequest['places']> {
  const home = homedir();
  const places = [
    { name: translate(language, 'shell.home'), path: home },
    { name: translate(language, 'shell.desktop'), path: findUserFolder('DESKTOP') },
    { name: translate(language, 'shell.documents'), path: findUserFolder('DOCUMENTS') },
    { name: translate(language, 'shell.downloads'), path: findUserFolder('DOWNLOAD') },
    { name: translate(language, 'shell.computer'), path: path.parse(home).root },
  ];
  const found = await Promise.all(places.map((place) => stat(place.path).catch(() => undefined)));
  // The system replaces a standard folder that the user has deleted by the home folder.
  const isHome = (folder: string): boolean => path.relative(home, folder) === '';
  return places.filter(
    (place, index) => found[index]?.isDirectory() && (index === 0 || !isHome(place.path)),
  );
}

async function describe(
  target: string,
  time: Intl.DateTimeFormat,
): Promise<FolderEntry | undefined> {
  try {
    const facts = await stat(target);
    return {
      name: path.basename(target),
      path: target,
      isFolder: facts.isDirectory(),
      modified: time.format(facts.mtime),
    };
  } catch {
    // Skip broken links and entries that were just deleted.
    return undefined;
  }
}

function byKindAndName(a: FolderEntry, b: FolderEntry): number {
  return Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name);
}
