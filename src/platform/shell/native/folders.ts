import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { findUserFolder } from '#platform/system/user-folder.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorCode } from '#shared/errors.ts';
import { escapeHidden } from '#shared/hidden-characters.ts';
import type { FileRequest, FolderEntry, FolderListing } from '../page/file-dialog.ts';
import { translate } from '../texts.ts';
import { nativeSystem } from './systems.ts';

/** A network drive that cannot be reached takes longer. */
const longestLookMs = 1000;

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
      selected: isFolder ? undefined : showName(resolved),
    };
  } catch (cause) {
    const isBlocked = process.platform === 'darwin' && errorCode(cause) === 'EPERM';
    const text = isBlocked ? 'shell.blockedByMacOs' : 'shell.unreadable';
    throw new Error(translate(language, text), { cause });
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
export async function findPlaces(
  language: string,
  system = nativeSystem(),
): Promise<FileRequest['places']> {
  const home = homedir();
  const places = [
    { name: translate(language, 'shell.home'), path: home },
    { name: translate(language, 'shell.desktop'), path: findUserFolder('DESKTOP') },
    { name: translate(language, 'shell.documents'), path: findUserFolder('DOCUMENTS') },
    { name: translate(language, 'shell.downloads'), path: findUserFolder('DOWNLOAD') },
    ...(system.drives?.map((drive) => ({ name: drive, path: drive })) ?? [
      { name: translate(language, 'shell.computer'), path: path.parse(home).root },
    ]),
  ];
  const look = (place: { path: string }) => withDeadline(longestLookMs, () => stat(place.path));
  const found = await Promise.all(places.map((place) => look(place).catch(() => undefined)));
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
      name: showName(target),
      path: target,
      isFolder: facts.isDirectory(),
      modified: time.format(facts.mtime),
    };
  } catch {
    // Skip broken links and entries that were just deleted.
    return undefined;
  }
}

/** Returns the name as the user can read it. Hidden characters could disguise a program as a document. */
function showName(target: string): string {
  return escapeHidden(path.basename(target));
}

function byKindAndName(a: FolderEntry, b: FolderEntry): number {
  return Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name);
}
