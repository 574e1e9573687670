import { mkdir, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { buffer } from 'node:stream/consumers';
import type { Entry, ZipFile } from 'yauzl';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { errorCode } from '#shared/errors.ts';
import type { AppPackageLimits } from '../../constants.ts';
import { AppPackageError } from '../errors.ts';
import {
  type ArchiveEntryRecord,
  assertNoArchivePathCollisions,
  canonicalizeEntryPath,
  limitExceeded,
  validateArchiveEntry,
} from './entry-paths.ts';

const maxConcurrentFiles = 8;

/** Opens an archive whose entries are read one by one. Throws if it declares too many. */
export async function openZip(
  path: string,
  limits: AppPackageLimits,
  autoClose = true,
): Promise<ZipFile> {
  const { openPromise } = await import('yauzl');
  const options = { strictFileNames: true, autoClose };
  const zip = await openPromise(path, options).catch((cause: unknown) => {
    throw archiveInvalid('无法打开 NKAPP ZIP 归档。', cause);
  });
  if (zip.entryCount <= limits.maxEntries) return zip;
  zip.close();
  throw limitExceeded('maxEntries');
}

/** Returns the entries in the order of the archive. Throws at the first unsafe one. */
export async function collectEntries(
  path: string,
  limits: AppPackageLimits,
): Promise<ArchiveEntryRecord[]> {
  return withZip(path, limits, async (zip) => {
    const records: ArchiveEntryRecord[] = [];
    let totalBytes = 0;
    for await (const entry of zip.eachEntry()) {
      const record = validateArchiveEntry(entry, limits);
      totalBytes += record.uncompressedSize;
      if (totalBytes > limits.maxTotalUncompressedBytes) {
        throw limitExceeded('maxTotalUncompressedBytes');
      }
      records.push(record);
    }
    assertNoArchivePathCollisions(records);
    return records;
  });
}

/** Reads a declaration of the package, which may have as many bytes as a manifest. */
export async function readDeclarationFile(
  path: string,
  limits: AppPackageLimits,
  canonicalPath: string,
): Promise<Buffer> {
  return withZip(path, limits, async (zip) => {
    const entry = await findEntry(zip, limits, canonicalPath);
    if (!entry) throw archiveInvalid('读取 NKAPP 归档失败。');
    if (entry.uncompressedSize > limits.maxManifestBytes) {
      throw limitExceeded('maxManifestBytes', canonicalPath);
    }
    // The reader fails if the data is longer than declared.
    return buffer(await zip.openReadStreamPromise(entry));
  });
}

/** Unpacks files into a directory. The keys are the paths in the archive, and the values those of the new files. */
export async function extractFiles(
  path: string,
  limits: AppPackageLimits,
  targets: ReadonlyMap<string, string>,
  signal?: AbortSignal,
): Promise<void> {
  const zip = await openZip(path, limits, false);
  try {
    const files: { entry: Entry; target: string }[] = [];
    for await (const entry of zip.eachEntry()) {
      const target = targets.get(canonicalizeEntryPath(entry.fileName, limits));
      if (target !== undefined && !entry.fileName.endsWith('/')) files.push({ entry, target });
    }
    for (const directory of new Set(files.map(({ target }) => dirname(target)))) {
      await mkdir(directory, { recursive: true, mode: 0o700 });
    }
    await mapWithConcurrency(files, maxConcurrentFiles, async ({ entry, target }) => {
      signal?.throwIfAborted();
      const content = await zip.openReadStreamPromise(entry);
      await writeFile(target, content, { flag: 'wx', mode: 0o644 });
    });
  } catch (error) {
    // A full disk is no fault of the archive.
    const isSystemError = errorCode(error)?.startsWith('E') === true;
    if (error instanceof AppPackageError || signal?.aborted || isSystemError) throw error;
    throw archiveInvalid('读取 NKAPP 归档失败。', error);
  } finally {
    zip.close();
  }
}

async function findEntry(
  zip: ZipFile,
  limits: AppPackageLimits,
  canonicalPath: string,
): Promise<Entry | undefined> {
  for await (const entry of zip.eachEntry()) {
    if (canonicalizeEntryPath(entry.fileName, limits) === canonicalPath) return entry;
  }
  return undefined;
}

async function withZip<Result>(
  path: string,
  limits: AppPackageLimits,
  work: (zip: ZipFile) => Promise<Result>,
): Promise<Result> {
  const zip = await openZip(path, limits, false);
  try {
    return await work(zip);
  } catch (error) {
    if (error instanceof AppPackageError) throw error;
    throw archiveInvalid('读取 NKAPP 归档失败。', error);
  } finally {
    zip.close();
  }
}

export function archiveInvalid(message: string, cause?: unknown): AppPackageError {
  return new AppPackageError('APP_PACKAGE_ARCHIVE_INVALID', 'inspect', message, {
    ...(cause !== undefined && { cause }),
  });
}
