import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { Archive } from '#platform/reader-process/archive.ts';
import type { ArchiveEntry } from '#platform/reader-process/requests.ts';
import { defaultPackageLimits } from '../../constants.ts';
import { AppPackageError } from '../errors.ts';
import { limitExceeded } from './entry-paths.ts';
import { archiveInvalid, readPackage } from './read-archive.ts';

const probeRoot = path.posix.resolve('/', 'nuvikwork-legacy-probe-root');
const archiveMetadata = /(?:^|\/)(?:__MACOSX|\.DS_Store|\._[^/]*|Thumbs\.db|desktop\.ini)(?:\/|$)/i;

/** Returns where an entry of another tool's archive belongs, or undefined if it has to be skipped. */
export function resolveCompatibilityArchiveEntryPath(
  name: string,
): { relativePath: string; isDirectory: boolean } | undefined {
  const portable = name.replaceAll('\\', '/');
  const relativePath = path.posix.relative(probeRoot, path.posix.resolve(probeRoot, portable));
  const leadsOut = relativePath === '..' || relativePath.startsWith('../');
  // A drive letter makes the path absolute on Windows.
  if (!relativePath || leadsOut || /^[A-Za-z]:/.test(relativePath)) return undefined;
  if (archiveMetadata.test(relativePath)) return undefined;
  return { relativePath, isDirectory: portable.endsWith('/') };
}

/**
 * Returns the paths of the packages in a collection, which is an archive of packages. Returns undefined for a package and
 * for what cannot be read.
 */
export async function listCollection(file: string): Promise<string[] | undefined> {
  const stats = await lstat(file).catch(() => undefined);
  if (!stats?.isFile()) return undefined;
  const { maxEntries } = defaultPackageLimits;
  const archive = await Archive.open(file, { maxEntries }).catch(() => undefined);
  const names = archive ? listFiles(archive).map(({ relativePath }) => relativePath) : [];
  if (names.some((name) => path.posix.basename(name) === 'manifest.json')) return undefined;
  const packages = names.filter(isPackage);
  return packages.length > 0 ? packages.map((name) => path.join(file, name)) : undefined;
}

/** Returns a package of a collection. */
export async function readCollectionMember(collection: Buffer, member: string): Promise<Buffer> {
  const { maxArchiveBytes, maxEntries } = defaultPackageLimits;
  const wanted = member.replaceAll('\\', '/');
  const archive = await readPackage(Archive.open(collection, { maxEntries }));
  const found = listFiles(archive).find(({ relativePath }) => relativePath === wanted);
  if (!found) throw archiveInvalid('合集内容已变化');
  if (found.entry.size > maxArchiveBytes) throw limitExceeded('maxArchiveBytes', wanted);
  if (found.entry.isUnsupported) {
    const message = '合集内包包含不安全的归档条目。';
    throw new AppPackageError('APP_PACKAGE_UNSAFE_ENTRY', 'inspect', message);
  }
  return readPackage(archive.read(found.entry));
}

function listFiles(archive: Archive): { relativePath: string; entry: ArchiveEntry }[] {
  return archive.entries.flatMap((entry) => {
    const place = resolveCompatibilityArchiveEntryPath(entry.name);
    return place && !place.isDirectory ? [{ relativePath: place.relativePath, entry }] : [];
  });
}

function isPackage(name: string): boolean {
  return path.posix.extname(name).toLowerCase() === '.nkapp';
}
