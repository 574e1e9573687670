import { Archive } from '#platform/reader-process/archive.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import type { AppPackageLimits } from '../../constants.ts';
import { AppPackageError } from '../errors.ts';
import {
  type ArchiveEntryRecord,
  assertNoArchivePathCollisions,
  canonicalizeEntryPath,
  limitExceeded,
  validateArchiveEntry,
} from './entry-paths.ts';

/** Opens an archive. Throws if it declares more than the limits allow. */
export function openPackage(
  source: string | Buffer,
  { maxEntries, maxTotalUncompressedBytes: maxBytes }: AppPackageLimits,
  signal?: AbortSignal,
): Promise<Archive> {
  return readPackage(Archive.open(source, { maxEntries, maxBytes, signal }));
}

/** Returns the entries in the order of the archive. Throws at the first unsafe one. */
export async function collectEntries(
  path: string,
  limits: AppPackageLimits,
): Promise<ArchiveEntryRecord[]> {
  const { entries } = await openPackage(path, limits);
  const records = entries.map((entry) => validateArchiveEntry(entry, limits));
  assertNoArchivePathCollisions(records);
  return records;
}

/** Reads a declaration of the package, which may have as many bytes as a manifest. */
export async function readDeclarationFile(
  path: string,
  limits: AppPackageLimits,
  canonicalPath: string,
): Promise<Buffer> {
  const archive = await openPackage(path, limits);
  const entry = archive.entries.find(
    ({ name }) => canonicalizeEntryPath(name, limits) === canonicalPath,
  );
  if (!entry) throw archiveInvalid('读取 NKAPP 归档失败。');
  if (entry.size > limits.maxManifestBytes) throw limitExceeded('maxManifestBytes', canonicalPath);
  return readPackage(archive.read(entry));
}

/** Unpacks files into a directory. The keys are the paths in the archive, and the values those in the directory. */
export async function extractFiles(
  path: string,
  limits: AppPackageLimits,
  directory: string,
  targets: ReadonlyMap<string, string>,
  signal?: AbortSignal,
): Promise<void> {
  const archive = await openPackage(path, limits, signal);
  const files = archive.entries.flatMap((entry) => {
    const target = targets.get(canonicalizeEntryPath(entry.name, limits));
    return target === undefined || entry.name.endsWith('/') ? [] : [[entry, target] as const];
  });
  await readPackage(archive.unpack(directory, files));
}

/** Reports a refused archive as a fault of the package. */
export async function readPackage<Result>(reading: Promise<Result>): Promise<Result> {
  try {
    return await reading;
  } catch (error) {
    if (!(error instanceof CodedError) || !hasErrorCode(error, 'ARCHIVE_REFUSED')) throw error;
    const limit = error.trpcDetails?.limit;
    if (limit === 'maxEntries') throw limitExceeded('maxEntries');
    if (limit === 'maxBytes') throw limitExceeded('maxTotalUncompressedBytes');
    throw archiveInvalid('无法读取 NKAPP ZIP 归档。', error);
  }
}

export function archiveInvalid(message: string, cause?: unknown): AppPackageError {
  return new AppPackageError('APP_PACKAGE_ARCHIVE_INVALID', 'inspect', message, {
    ...(cause !== undefined && { cause }),
  });
}
