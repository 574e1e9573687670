import { createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { Transform, type Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { Entry, ZipFile } from 'yauzl';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { decodeEntryFileName } from './zip-entry-names.ts';

export interface UnpackLimits {
  maxEntries: number;
  maxBytes: number;
}

const unixTypeMask = 0o170000;
const unixLink = 0o120000;
const unixExecutable = 0o111;

/**
 * Unpacks a zip archive into an empty directory. Refuses links, paths that escape the directory, and archives
 * larger than declared or allowed. After a failure the caller must remove what was written.
 */
export async function unpackZip(
  archive: string | Buffer,
  directory: string,
  limits: UnpackLimits & { excludes?: (name: string) => boolean },
): Promise<string[]> {
  const { default: yauzl } = await import('yauzl');
  const opening =
    typeof archive === 'string' ? yauzl.openPromise(archive) : yauzl.fromBufferPromise(archive);
  const zip = await opening.catch(refuseDamaged);
  try {
    if (zip.entryCount > limits.maxEntries) throw refused('too many files');
    const budget = new ByteBudget(limits.maxBytes);
    const files: string[] = [];
    for await (const entry of zip.eachEntry()) {
      const name = decodeEntryFileName(entry).replaceAll('\\', '/');
      if (limits.excludes?.(name)) continue;
      if (await unpackEntry(zip, { entry, name }, directory, budget)) files.push(name);
    }
    return files;
  } catch (error) {
    return refuseDamaged(error);
  } finally {
    zip.close();
  }
}

/** Unpacks a tar archive, compressed or not, under the same rules as `unpackZip`. */
export async function unpackTar(
  archive: string,
  directory: string,
  limits: UnpackLimits & { strip?: number },
): Promise<void> {
  const tar = await import('tar');
  let entries = 0;
  let bytes = 0;
  let failure: Error | undefined;
  await tar.extract({
    file: archive,
    cwd: directory,
    strip: limits.strip ?? 0,
    strict: true,
    preserveOwner: false,
    filter: (name, entry) => {
      entries += 1;
      bytes += 'size' in entry ? Number(entry.size) : 0;
      const type = 'type' in entry ? entry.type : 'File';
      if (type !== 'File' && type !== 'OldFile' && type !== 'Directory') {
        failure ??= refused(`${name} is a link or a device`);
      } else if (!isPathInside(directory, path.resolve(directory, name))) {
        failure ??= refused(`${name} leads out of the archive`);
      } else if (entries > limits.maxEntries || bytes > limits.maxBytes) {
        failure ??= refused('too large');
      }
      return failure === undefined;
    },
  });
  if (failure) throw failure;
}

async function unpackEntry(
  zip: ZipFile,
  { entry, name }: { entry: Entry; name: string },
  directory: string,
  budget: ByteBudget,
): Promise<boolean> {
  const target = path.resolve(directory, name);
  if (!isPathInside(directory, target)) throw refused(`${name} leads out of the archive`);
  const unixMode = entry.externalFileAttributes >>> 16;
  if ((unixMode & unixTypeMask) === unixLink) throw refused(`${name} is a link`);
  if (name.endsWith('/')) {
    await mkdir(target, { recursive: true });
    return false;
  }
  await mkdir(path.dirname(target), { recursive: true });
  const content: Readable = await zip.openReadStreamPromise(entry);
  // Packages call their scripts by name.
  const mode = 0o666 | (unixMode & unixExecutable);
  await pipeline(content, budget.meter(), createWriteStream(target, { flags: 'wx', mode }));
  return true;
}

class ByteBudget {
  #left: number;

  constructor(maxBytes: number) {
    this.#left = maxBytes;
  }

  meter(): Transform {
    return new Transform({
      transform: (chunk: Buffer, _encoding, done) => {
        this.#left -= chunk.length;
        if (this.#left < 0) done(refused('too large'));
        else done(null, chunk);
      },
    });
  }
}

/** Refuses an archive that cannot be read. Rethrows failures of the disk and refusals with their own reason. */
function refuseDamaged(error: unknown): never {
  const code = errorCode(error);
  if (code !== undefined && !code.startsWith('Z_')) throw error;
  throw refused(errorMessage(error));
}

function refused(why: string): CodedError {
  return new CodedError('ARCHIVE_REFUSED', { details: { kind: 'archive', reason: why } });
}
