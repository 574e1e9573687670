import { createReadStream, createWriteStream } from 'node:fs';
import { link, mkdir, readdir, realpath, symlink } from 'node:fs/promises';
import { once } from 'node:events';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { isPathInside } from '#platform/system/path-inside.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { decodeEntryFileName } from '#main/lib/system/zip-entry-names.ts';
import { assertNotAborted, refuse } from './failures.ts';
import { joinInside, lstatIfPresent } from './verification.ts';
import { isSafeWindowsSegment } from './windows-paths.ts';

export interface LinkEntry {
  entryPath: string;
  linkPath: string;
  type: 'SymbolicLink' | 'Link';
}

export type ExtractArchive = (
  archive: string,
  destination: string,
  format: string,
  signal?: AbortSignal,
) => Promise<void>;

const aborted = 'Artifact extraction was aborted';
const unixTypeMask = 0o170000;
const unixLink = 0o120000;
const unixExecutable = 0o111;

/**
 * Unpacks a "zip" archive, or a tar archive of any other format. Nothing is written outside the destination. After a
 * failure the caller must remove what was written.
 */
export const extractArtifactArchive: ExtractArchive = async (
  archive,
  destination,
  format,
  signal,
) => {
  assertNotAborted(signal, aborted);
  await mkdir(destination, { recursive: true });
  try {
    if (format === 'zip') await extractZip(archive, destination, signal);
    else await materializeArchiveLinks(destination, await extractTar(archive, destination, signal));
  } catch (error) {
    assertNotAborted(signal, aborted);
    throw error;
  }
  assertNotAborted(signal, aborted);
};

/** Returns the absolute path of a ZIP entry. Throws if the name leaves the root or is no plain name on Windows. */
export function resolveZipEntryPath(root: string, name: string): string {
  // oxlint-disable-next-line no-control-regex
  if (name === '' || /[\0-\x1f\\]|^\/|^[a-z]:/i.test(name)) {
    throw refuse('ZIP entry has an invalid path');
  }
  if (!name.replace(/\/$/, '').split('/').every(isSafeWindowsSegment)) {
    throw refuse(`ZIP entry has an unsafe Windows path: ${name}`);
  }
  const target = path.resolve(root, name);
  if (target !== path.resolve(root) && isPathInside(root, target)) return target;
  throw refuse(`ZIP entry escapes extraction directory: ${name}`);
}

/** Creates the links of an archive. Throws if one of them would lead out of the root. */
export async function materializeArchiveLinks(
  root: string,
  entries: readonly LinkEntry[],
): Promise<void> {
  const realRoot = await realpath(root);
  for (const { entryPath, linkPath } of entries.filter(({ type }) => type === 'SymbolicLink')) {
    if (path.isAbsolute(linkPath) || path.win32.isAbsolute(linkPath)) {
      throw refuse(`Archive symbolic link target must be relative: ${linkPath}`);
    }
    const label = `Archive symbolic link ${entryPath}`;
    const location = joinInside(root, entryPath);
    assertInside(root, path.resolve(path.dirname(location), linkPath), label);
    await prepareLinkLocation(root, location, label);
    await symlink(linkPath, location);
  }
  for (const { entryPath, linkPath } of entries.filter(({ type }) => type === 'Link')) {
    const label = `Archive hard link ${entryPath}`;
    const location = joinInside(root, entryPath);
    const target = await realpath(joinInside(root, linkPath));
    assertInside(realRoot, target, label);
    await prepareLinkLocation(root, location, label);
    await link(target, location);
  }
  for (const { entryPath } of entries) {
    const real = await realpath(joinInside(root, entryPath));
    assertInside(realRoot, real, `Archive link ${entryPath}`);
  }
}

/** Moves everything from one directory into another. Directories are merged, and files are never replaced. */
export async function mergeDirectories(
  source: string,
  target: string,
  beforeEach: () => Promise<void>,
): Promise<void> {
  const existing = new Map(
    (await readdir(target, { withFileTypes: true })).map((entry) => [
      entry.name.toLowerCase(),
      entry,
    ]),
  );
  for (const entry of await readdir(source, { withFileTypes: true })) {
    await beforeEach();
    const from = path.join(source, entry.name);
    const to = path.join(target, entry.name);
    const taken = existing.get(entry.name.toLowerCase());
    if (!taken) {
      await renameWithRetry(from, to);
      existing.set(entry.name.toLowerCase(), entry);
    } else if (taken.name === entry.name && taken.isDirectory() && entry.isDirectory()) {
      await mergeDirectories(from, to, beforeEach);
    } else {
      throw refuse(`Runtime archive path collision: ${entry.name}`);
    }
  }
}

async function extractZip(
  archive: string,
  destination: string,
  signal: AbortSignal | undefined,
): Promise<void> {
  const { openPromise } = await import('yauzl');
  // The library would change backslashes in the names, and refuse others with messages of its own.
  const zip = await openPromise(archive, { decodeStrings: false });
  try {
    for await (const entry of zip.eachEntry()) {
      assertNotAborted(signal, aborted);
      const name = decodeEntryFileName(entry);
      const target = resolveZipEntryPath(destination, name);
      const unixMode = entry.externalFileAttributes >>> 16;
      if ((unixMode & unixTypeMask) === unixLink) throw refuse(`ZIP entry is a link: ${name}`);
      if (name.endsWith('/')) {
        await mkdir(target, { recursive: true });
        continue;
      }
      await mkdir(path.dirname(target), { recursive: true });
      const mode = 0o644 | (unixMode & unixExecutable);
      const content = await zip.openReadStreamPromise(entry);
      await pipeline(content, createWriteStream(target, { flags: 'wx', mode }), { signal });
    }
  } finally {
    zip.close();
  }
}

/** Writes the files and directories of the archive. Returns its links, which are not written yet. */
async function extractTar(
  archive: string,
  destination: string,
  signal: AbortSignal | undefined,
): Promise<LinkEntry[]> {
  const tar = await import('tar');
  const links: LinkEntry[] = [];
  let failure: Error | undefined;
  const reader = new tar.Unpack({
    cwd: destination,
    strict: true,
    preservePaths: false,
    preserveOwner: false,
    filter(name, entry) {
      if (failure || !('type' in entry)) return false;
      const segments = name.split('/').filter((segment) => segment !== '' && segment !== '.');
      if (!segments.every(isSafeWindowsSegment)) {
        failure = refuse(`Archive entry has an unsafe Windows path: ${name}`);
        return false;
      }
      if (entry.type !== 'SymbolicLink' && entry.type !== 'Link') return true;
      const { linkpath } = entry;
      if (linkpath) links.push({ entryPath: name, linkPath: linkpath, type: entry.type });
      else failure = refuse(`Archive link is missing its target: ${name}`);
      return false;
    },
  });
  const written = new Promise<void>((resolve, reject) => {
    reader.on('close', () => resolve());
    reader.on('error', reject);
  });
  written.catch(() => {});
  try {
    for await (const chunk of createReadStream(archive, { signal, highWaterMark: 1024 * 1024 })) {
      if (!reader.write(chunk as Buffer)) await Promise.race([once(reader, 'drain'), written]);
    }
  } finally {
    // Also after a failure, so that no file stays open.
    reader.end();
    await written.catch(() => {});
  }
  await written;
  if (failure) throw failure;
  return links;
}

/** Creates the link's folder. Throws if something is at the link's place, or a link leads to it. */
async function prepareLinkLocation(root: string, location: string, label: string): Promise<void> {
  let current = path.resolve(root);
  for (const segment of path.relative(current, path.dirname(location)).split(path.sep)) {
    current = path.join(current, segment);
    if (!(await lstatIfPresent(current))) await mkdir(current);
    if (!(await lstatIfPresent(current))?.isDirectory()) {
      throw refuse(`${label} lies below a link or a file`);
    }
  }
  if (await lstatIfPresent(location)) throw refuse(`${label} replaces another entry`);
}

function assertInside(root: string, target: string, label: string): void {
  if (!isPathInside(path.resolve(root), target)) {
    throw refuse(`${label} leads out of the extraction directory`);
  }
}
