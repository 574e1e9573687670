import { createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { Transform, type Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import * as tar from 'tar';
import { fromBufferPromise, openPromise, type Entry, type ZipFile } from 'yauzl';
import { CodedError } from '#shared/errors.ts';
import { isPathInside } from '#platform/system/path-inside.ts';

export interface UnpackLimits {
  maxEntries: number;
  maxBytes: number;
}

const unixTypeMask = 0o170000;
const unixLink = 0o120000;

/**
 * Unpacks a zip archive into an empty directory. Refuses links, paths that escape the directory, and archives
 * larger than declared or allowed. After a failure the caller must remove what was written.
 */
export async function unpackZip(
  archive: string | Buffer,
  directory: string,
  limits: UnpackLimits,
): Promise<string[]> {
  const zip =
    typeof archive === 'string' ? await openPromise(archive) : await fromBufferPromise(archive);
  try {
    if (zip.entryCount > limits.maxEntries) throw refused('too many files');
    const budget = new ByteBudget(limits.maxBytes);
    const files: string[] = [];
    for await (const entry of zip.eachEntry()) {
      if (await unpackEntry(zip, entry, directory, budget)) files.push(entry.fileName);
    }
    return files;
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
  entry: Entry,
  directory: string,
  budget: ByteBudget,
): Promise<boolean> {
  const target = path.resolve(directory, entry.fileName);
  if (!isPathInside(directory, target)) throw refused(`${entry.fileName} leads out of the archive`);
  if (((entry.externalFileAttributes >>> 16) & unixTypeMask) === unixLink) {
    throw refused(`${entry.fileName} is a link`);
  }
  if (entry.fileName.endsWith('/')) {
    await mkdir(target, { recursive: true });
    return false;
  }
  await mkdir(path.dirname(target), { recursive: true });
  const content: Readable = await zip.openReadStreamPromise(entry);
  await pipeline(content, budget.meter(), createWriteStream(target, { flags: 'wx' }));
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

function refused(why: string): CodedError {
  return new CodedError('ARCHIVE_REFUSED', { details: { kind: 'archive', reason: why } });
}
