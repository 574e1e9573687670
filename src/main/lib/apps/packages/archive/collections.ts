import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import type { Entry, ZipFile } from 'yauzl';
import { errorMessage } from '#shared/errors.ts';
import { defaultPackageLimits } from '../../constants.ts';
import { AppPackageError } from '../errors.ts';
import { limitExceeded } from './entry-paths.ts';
import { archiveInvalid } from './read-archive.ts';

/** What the ZIP reader says about a name or an encryption that is not accepted. */
const unsafeMember =
  /^(?:invalid characters in fileName|absolute path|invalid relative path|strong encryption)/i;
const maxCauses = 5;

/** Throws if the ZIP reader refused a member as unsafe. Returns for any other error, which the caller rethrows. */
export function rethrowUnsafeZipError(error: unknown): void {
  let level = error;
  for (let depth = 0; depth < maxCauses && level instanceof Error; depth += 1) {
    if (unsafeMember.test(errorMessage(level))) {
      const message = '合集内包包含不安全的归档条目。';
      throw new AppPackageError('APP_PACKAGE_UNSAFE_ENTRY', 'inspect', message, { cause: error });
    }
    level = level.cause;
  }
}

const utf8Names = 0x800;

/** Returns the name of an entry. Older tools on Chinese systems write names in GBK, without saying so. */
export function decodeCompatibilityEntryFileName({
  fileName,
  fileNameRaw,
  generalPurposeBitFlag,
}: Pick<Entry, 'fileName' | 'generalPurposeBitFlag'> &
  Partial<Pick<Entry, 'fileNameRaw'>>): string {
  if (!fileNameRaw) return fileName;
  const text = fileNameRaw.toString('utf8');
  const isUtf8 = !text.includes('\uFFFD') && Buffer.from(text).equals(fileNameRaw);
  if (isUtf8 || (generalPurposeBitFlag & utf8Names) !== 0) return text;
  try {
    return new TextDecoder('gbk', { fatal: true }).decode(fileNameRaw);
  } catch {
    return String(fileName);
  }
}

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

// The names are decoded here, because the reader refuses those that it does not understand.
const readOptions = { decodeStrings: false, autoClose: false, lazyEntries: true };

/**
 * Returns the paths of the packages in a collection, which is an archive of packages. Returns undefined for a package and
 * for what cannot be read.
 */
export async function listCollection(file: string): Promise<string[] | undefined> {
  const stats = await lstat(file).catch(() => undefined);
  if (!stats?.isFile()) return undefined;
  const { openPromise } = await import('yauzl');
  const zip = await openPromise(file, readOptions).catch(() => undefined);
  if (!zip || zip.entryCount > defaultPackageLimits.maxEntries) {
    zip?.close();
    return undefined;
  }
  try {
    const names: string[] = [];
    for await (const { relativePath } of eachFile(zip)) {
      if (path.posix.basename(relativePath) === 'manifest.json') return undefined;
      if (isPackage(relativePath)) names.push(relativePath);
    }
    return names.length > 0 ? names.map((name) => path.join(file, name)) : undefined;
  } catch {
    return undefined;
  } finally {
    zip.close();
  }
}

/** Returns a package of a collection. */
export async function readCollectionMember(collection: Buffer, member: string): Promise<Buffer> {
  const { maxArchiveBytes } = defaultPackageLimits;
  const wanted = member.replaceAll('\\', '/');
  try {
    const { fromBufferPromise } = await import('yauzl');
    const zip = await fromBufferPromise(collection, readOptions);
    for await (const { relativePath, entry } of eachFile(zip)) {
      if (relativePath !== wanted) continue;
      if (entry.uncompressedSize > maxArchiveBytes) throw limitExceeded('maxArchiveBytes', wanted);
      // The reader fails if the data is longer than declared.
      return await buffer(await zip.openReadStreamPromise(entry));
    }
  } catch (error) {
    if (error instanceof AppPackageError) throw error;
    rethrowUnsafeZipError(error);
    throw archiveInvalid('读取 NKAPP 归档失败。', error);
  }
  throw archiveInvalid('合集内容已变化');
}

async function* eachFile(
  zip: ZipFile,
): AsyncGenerator<{ readonly relativePath: string; readonly entry: Entry }, void> {
  for await (const entry of zip.eachEntry()) {
    const place = resolveCompatibilityArchiveEntryPath(decodeCompatibilityEntryFileName(entry));
    if (place && !place.isDirectory) yield { relativePath: place.relativePath, entry };
  }
}

function isPackage(name: string): boolean {
  return path.posix.extname(name).toLowerCase() === '.nkapp';
}
