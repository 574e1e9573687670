import { link, mkdir, readdir, realpath, symlink } from 'node:fs/promises';
import path from 'node:path';
import { Archive, kindOf } from '#platform/reader-process/archive.ts';
import type { ArchiveEntry } from '#platform/reader-process/requests.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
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

/**
 * Unpacks a "zip" archive, or a tar archive of any other format. Nothing is written outside the destination. After a
 * failure the caller must remove what was written.
 */
export const extractArtifactArchive: ExtractArchive = async (file, destination, format, signal) => {
  assertNotAborted(signal, aborted);
  const isZip = format === 'zip';
  try {
    const archive = await Archive.open(file, { format: isZip ? 'zip' : 'tar', signal });
    const links: LinkEntry[] = [];
    const files = archive.entries.flatMap((entry) => {
      const { name } = entry;
      if (isZip) resolveZipEntryPath(destination, name);
      else assertWindowsPath(name);
      if (kindOf(entry) !== 'other') return [[entry, name] as const];
      links.push(toLink(entry));
      return [];
    });
    await mkdir(destination, { recursive: true });
    await archive.unpack(destination, files);
    await materializeArchiveLinks(destination, links);
  } catch (error) {
    assertNotAborted(signal, aborted);
    throw error;
  }
  assertNotAborted(signal, aborted);
};

function assertWindowsPath(name: string): void {
  const segments = name.split('/').filter((segment) => segment !== '' && segment !== '.');
  if (segments.every(isSafeWindowsSegment)) return;
  throw refuse(`Archive entry has an unsafe Windows path: ${name}`);
}

function toLink({ name, mode, linkTarget }: ArchiveEntry): LinkEntry {
  if (!linkTarget) throw refuse(`Archive entry is a link without a target, or a device: ${name}`);
  const isSymbolic = (mode & unixTypeMask) === unixLink;
  return { entryPath: name, linkPath: linkTarget, type: isSymbolic ? 'SymbolicLink' : 'Link' };
}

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
