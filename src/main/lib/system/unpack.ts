import { Archive, type ArchiveLimits, kindOf } from '#platform/reader-process/archive.ts';
import type { FileSource } from '#platform/reader-process/reader-pool.ts';
import type { ArchiveEntry } from '#platform/reader-process/requests.ts';
import { CodedError } from '#shared/errors.ts';

/**
 * Unpacks a zip archive into an empty directory, and returns the names of its files. Refuses links, paths that escape the
 * directory, and archives larger than declared or allowed. After a failure the caller must remove what was written.
 */
export async function unpackZip(
  source: FileSource,
  directory: string,
  { excludes, ...limits }: ArchiveLimits & { excludes?: (name: string) => boolean },
): Promise<string[]> {
  const archive = await Archive.open(source, limits);
  const files = archive.entries
    .map((entry) => [entry, entry.name.replaceAll('\\', '/')] as const)
    .filter(([, name]) => !excludes?.(name));
  await unpack(archive, directory, files);
  return files.map(([, name]) => name).filter((name) => !name.endsWith('/'));
}

/** Unpacks a tar archive, compressed or not, under the same rules as `unpackZip`. */
export async function unpackTar(
  file: string,
  directory: string,
  { strip = 0, ...limits }: ArchiveLimits & { strip?: number },
): Promise<void> {
  const archive = await Archive.open(file, { ...limits, format: 'tar' });
  const files = archive.entries.map(
    (entry) => [entry, entry.name.split('/').slice(strip).join('/')] as const,
  );
  await unpack(archive, directory, files);
}

async function unpack(
  archive: Archive,
  directory: string,
  files: readonly (readonly [ArchiveEntry, string])[],
): Promise<void> {
  const other = files.find(([entry]) => kindOf(entry) === 'other');
  if (other) {
    const reason = `${other[0].name} is a link or a device`;
    throw new CodedError('ARCHIVE_REFUSED', { details: { kind: 'archive', reason } });
  }
  await archive.unpack(
    directory,
    files.filter(([, name]) => name !== ''),
  );
}
