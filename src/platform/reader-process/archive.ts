import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import { type FileSource, getReaderPool } from './reader-pool.ts';
import type { ArchiveEntry, ArchiveFormat, FileRequests } from './requests.ts';

export interface ArchiveLimits {
  maxEntries: number;
  /** The size of all files together, once they are unpacked. */
  maxBytes: number;
}

interface OpenOptions extends Partial<ArchiveLimits> {
  format?: ArchiveFormat;
  signal?: AbortSignal;
}

interface ArchiveSource {
  source: FileSource;
  format: ArchiveFormat;
  signal?: AbortSignal;
}

/** A message holds 8 MB. */
const filesPerMessage = 20_000;
const minTimeoutMs = 20_000;
/** A slow disk writes this much. */
const bytesPerMs = 5000;
const impossibleName = /^(?:EINVAL|EILSEQ|EISDIR|ENAMETOOLONG|ENOTDIR)$/;
const unixTypeMask = 0o170000;
const unixDirectory = 0o040000;
const unixFile = 0o100000;

/**
 * An archive from outside, which a reader process unpacks. The caller decides by the entries what is written, and where.
 * Throws `ARCHIVE_REFUSED` if the archive is damaged, too large or changes in the meantime.
 */
export class Archive {
  readonly entries: readonly ArchiveEntry[];
  readonly #from: ArchiveSource;

  private constructor(from: ArchiveSource, entries: readonly ArchiveEntry[]) {
    this.#from = from;
    this.entries = entries;
  }

  static async open(
    source: FileSource,
    { format = 'zip', maxEntries = 200_000, maxBytes = 4 * 1024 ** 3, signal }: OpenOptions = {},
  ): Promise<Archive> {
    const from = { source, format, signal };
    // Only the whole of a compressed tar archive shows what it holds.
    const bytes = format === 'tar' ? maxBytes : 0;
    const entries = await ask(from, 'archiveEntries', { format, maxEntries, maxBytes }, bytes);
    if (entries.length > maxEntries) throw refused('too many files', { limit: 'maxEntries' });
    if (sumSizes(entries) > maxBytes) throw refused('too large', { limit: 'maxBytes' });
    return new Archive(from, entries);
  }

  /** Returns the content of a file, or its first `maxBytes`. */
  async read({ index, size }: ArchiveEntry, maxBytes = size): Promise<Buffer> {
    const { format } = this.#from;
    const pieces = await ask(this.#from, 'archiveFile', { format, index, size, maxBytes }, size);
    return Buffer.concat(pieces.map((piece) => Buffer.from(piece, 'base64'))).subarray(0, maxBytes);
  }

  /**
   * Writes entries to new files at paths below the directory. After a failure the caller must remove what was written.
   */
  async unpack(
    directory: string,
    files: readonly (readonly [entry: ArchiveEntry, target: string])[],
  ): Promise<void> {
    const { format } = this.#from;
    const all = files.map(([{ index, size, name }, target]): [number, number, string] => {
      if (isPathInside(directory, path.resolve(directory, target))) return [index, size, target];
      throw refused(`${name} leads out of the archive`);
    });
    const targets = all.map(([, , target]) => target).filter((target) => !target.endsWith('/'));
    if (new Set(targets).size < targets.length) throw refused('two files have the same name');
    const bytes = sumSizes(this.entries);
    for (let start = 0; start < all.length; start += filesPerMessage) {
      const some = all.slice(start, start + filesPerMessage);
      await ask(this.#from, 'unpack', { format, directory, files: some }, bytes);
    }
  }
}

/** Returns what kind of entry it is. An archive without Unix modes marks directories by a slash. */
export function kindOf({ name, mode, linkTarget }: ArchiveEntry): 'file' | 'directory' | 'other' {
  const type = mode & unixTypeMask;
  const isOther = type !== 0 && type !== unixFile && type !== unixDirectory;
  if (isOther || linkTarget !== undefined) return 'other';
  return name.endsWith('/') ? 'directory' : 'file';
}

async function ask<Name extends keyof FileRequests>(
  { source, signal }: ArchiveSource,
  name: Name,
  input: FileRequests[Name]['input'],
  bytes: number,
): Promise<FileRequests[Name]['output']> {
  const timeoutMs = minTimeoutMs + bytes / bytesPerMs;
  try {
    return await getReaderPool().read(name, source, input, { signal, timeoutMs });
  } catch (error) {
    signal?.throwIfAborted();
    // A full disk is no fault of the archive, but an impossible name is.
    const code = errorCode(error) ?? '';
    if (/^E[A-Z]+$/.test(code) && !impossibleName.test(code)) throw error;
    throw refused(errorMessage(error), { cause: error });
  }
}

function sumSizes(entries: readonly ArchiveEntry[]): number {
  return entries.reduce((sum, { size }) => sum + size, 0);
}

function refused(
  reason: string,
  { limit, cause }: { limit?: keyof ArchiveLimits; cause?: unknown } = {},
): CodedError {
  const details = { kind: 'archive', reason, ...(limit && { limit }) };
  return new CodedError('ARCHIVE_REFUSED', { details, cause });
}
