import { createReadStream } from 'node:fs';
import { mkdir, open } from 'node:fs/promises';
import path from 'node:path';
import type { Entry, ZipFile } from 'yauzl';
import type * as z from 'zod';
import {
  assertNoArchivePathCollisions,
  validateArchiveEntry,
} from '#main/lib/apps/packages/archive/entry-paths.ts';
import { AppPackageError } from '#main/lib/apps/packages/errors.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { TaskPackageArchiveError } from './errors.ts';
import { type TaskPackageMessage, taskPackageMessageSchema } from './package-document.ts';

const mebibyte = 1024 * 1024;

export const taskPackageLimits = {
  maxArchiveBytes: 512 * mebibyte,
  maxDocumentBytes: 16 * mebibyte,
  maxMessageLineBytes: 8 * mebibyte,
  maxTranscriptBytes: 128 * mebibyte,
};

const entryLimits = {
  maxEntries: 10_000,
  maxPathLength: 512,
  maxPathDepth: 32,
  maxTotalUncompressedBytes: 1024 * mebibyte,
  maxManifestBytes: taskPackageLimits.maxDocumentBytes,
  maxArchiveBytes: taskPackageLimits.maxArchiveBytes,
};

const gitFolder = /(?:^|\/)\.git(?:\/|$)/i;

type DeclaredEntry = Pick<Entry, 'fileName' | 'uncompressedSize'>;

/** Opens the content of an entry. */
export interface EntrySource<Of extends DeclaredEntry = DeclaredEntry> {
  openReadStreamPromise: (entry: Of) => Promise<AsyncIterable<Uint8Array>>;
}

/** The files of a package whose names, types and declared sizes are safe. */
export class TaskPackageArchive {
  readonly #zip: ZipFile;
  readonly #entries: ReadonlyMap<string, Entry>;

  private constructor(zip: ZipFile, entries: ReadonlyMap<string, Entry>) {
    this.#zip = zip;
    this.#entries = entries;
  }

  /** Runs `work` with the archive. Throws before if the archive has unsafe entries or too many. */
  static async use<Result>(
    packagePath: string,
    work: (archive: TaskPackageArchive) => Promise<Result>,
  ): Promise<Result> {
    const { openPromise } = await import('yauzl');
    // The sizes are checked here, with errors of our own.
    const options = { autoClose: false, strictFileNames: true, validateEntrySizes: false };
    const zip = await openPromise(packagePath, options).catch(refuseDamaged);
    try {
      const entries = await readEntries(zip).catch(refuseDamaged);
      return await work(new TaskPackageArchive(zip, entries));
    } finally {
      zip.close();
    }
  }

  async readJson<Value>(name: string, schema: z.ZodType<Value>): Promise<Value> {
    const text = await this.readText(name, taskPackageLimits.maxDocumentBytes);
    const { success, data } = schema.safeParse(parseJson(text));
    if (!success) throw invalid(`Task package ${name} is malformed`);
    return data;
  }

  async readText(name: string, maxBytes: number): Promise<string> {
    const reading = readStreamToBuffer(this.#zip, this.#require(name), maxBytes);
    return Buffer.from(await reading.catch(refuseDamaged)).toString('utf8');
  }

  /** Unpacks one entry into a new file. Throws if the entry is missing or not as large as `size`. */
  async extract(name: string, target: string, size?: number): Promise<void> {
    const entry = this.#require(name);
    if (size !== undefined && entry.uncompressedSize !== size) {
      throw invalid(`Task package entry ${name} does not have the size in the document`);
    }
    await mkdir(path.dirname(target), { recursive: true, mode: 0o700 });
    await writeStreamToFile(this.#zip, entry, target).catch(refuseDamaged);
  }

  #require(name: string): Entry {
    const entry = this.#entries.get(name.normalize('NFC'));
    if (!entry) throw invalid(`Task package entry ${name} is missing`);
    return entry;
  }
}

/** Returns the files by their names. Throws at a link, a path that leads out of the archive, and a bomb. */
async function readEntries(zip: ZipFile): Promise<Map<string, Entry>> {
  if (zip.entryCount > entryLimits.maxEntries) throw tooLarge('Task package has too many entries');
  const files = new Map<string, Entry>();
  const records = [];
  let totalBytes = 0;
  for await (const entry of zip.eachEntry()) {
    const record = validateArchiveEntry(entry, entryLimits);
    totalBytes += entry.uncompressedSize;
    if (totalBytes > entryLimits.maxTotalUncompressedBytes) {
      throw tooLarge('Task package is too large');
    }
    // Git runs programs that the settings of a repository name, even to show its state.
    if (gitFolder.test(record.canonicalPath)) throw invalid('Task package has an unsafe entry');
    records.push(record);
    if (record.kind === 'file') files.set(record.canonicalPath, entry);
  }
  assertNoArchivePathCollisions(records);
  return files;
}

/** Reads an entry into memory, and not one byte more than it declares or `maxBytes` allows. */
export async function readStreamToBuffer<Of extends DeclaredEntry>(
  archive: EntrySource<Of>,
  entry: Of,
  maxBytes: number,
): Promise<Uint8Array> {
  const chunks: Uint8Array[] = [];
  for await (const chunk of readDeclared(archive, entry, maxBytes)) chunks.push(chunk);
  return Buffer.concat(chunks);
}

/** Writes an entry to a new private file. Throws if the file exists. */
export async function writeStreamToFile<Of extends DeclaredEntry>(
  archive: EntrySource<Of>,
  entry: Of,
  target: string,
): Promise<void> {
  const handle = await open(target, 'wx', 0o600);
  try {
    for await (const chunk of readDeclared(archive, entry)) await handle.writeFile(chunk);
  } finally {
    await handle.close();
  }
}

async function* readDeclared<Of extends DeclaredEntry>(
  archive: EntrySource<Of>,
  entry: Of,
  maxBytes = Infinity,
): AsyncGenerator<Uint8Array> {
  const { fileName, uncompressedSize } = entry;
  let bytes = 0;
  for await (const chunk of await archive.openReadStreamPromise(entry)) {
    bytes += chunk.length;
    if (bytes > Math.min(maxBytes, uncompressedSize)) {
      throw tooLarge(`Task package entry ${fileName} exceeds its declared size`);
    }
    yield chunk;
  }
  if (bytes !== uncompressedSize) throw invalid(`Task package entry ${fileName} is truncated`);
}

/**
 * Passes on the messages of a file, one by one, and returns their number. Throws at the first that is malformed, too
 * large or of a conversation that the package does not hold.
 */
export async function readMessages(
  file: string,
  onMessage: (message: TaskPackageMessage) => void | Promise<void>,
  keys: { chats: ReadonlySet<string>; subChats: ReadonlySet<string> },
): Promise<number> {
  let count = 0;
  for await (const line of readLines(file, taskPackageLimits.maxMessageLineBytes)) {
    if (line.trim() === '') continue;
    const value = parseJson(line);
    if (value === undefined) throw invalid('Task package message record is not valid JSON');
    const { success, data: message } = taskPackageMessageSchema.safeParse(value);
    if (!success) throw invalid('Task package message record is malformed');
    const { sourceKey, chatSourceKey, subChatSourceKey } = message;
    if (!keys.chats.has(chatSourceKey) || !keys.subChats.has(subChatSourceKey)) {
      throw invalid(`Message ${sourceKey} references a conversation outside the package`);
    }
    await onMessage(message);
    count += 1;
  }
  return count;
}

/** Reads a text line by line, without ever holding more than the longest allowed line. */
async function* readLines(file: string, maxBytes: number): AsyncGenerator<string> {
  let rest: Buffer[] = [];
  let restBytes = 0;
  const take = (end: Buffer): string => {
    const line = Buffer.concat([...rest, end]);
    rest = [];
    restBytes = 0;
    const length = line.at(-1) === 0x0d ? line.length - 1 : line.length;
    if (length > maxBytes) throw tooLarge('Task package contains an oversized message');
    return line.toString('utf8', 0, length);
  };
  for await (const chunk of createReadStream(file) as AsyncIterable<Buffer>) {
    let start = 0;
    for (let end = chunk.indexOf(0x0a); end !== -1; end = chunk.indexOf(0x0a, start)) {
      yield take(chunk.subarray(start, end));
      start = end + 1;
    }
    const last = chunk.subarray(start);
    rest.push(last);
    restBytes += last.length;
    // The last byte may be a carriage return.
    if (restBytes > maxBytes + 1) throw tooLarge('Task package contains an oversized message');
  }
  if (restBytes > 0) yield take(Buffer.alloc(0));
}

/** Rethrows failures of the disk and our own errors. */
function refuseDamaged(error: unknown): never {
  if (error instanceof AppPackageError) {
    const isLimit = error.code === 'APP_PACKAGE_ARCHIVE_LIMIT_EXCEEDED';
    const code = isLimit ? 'PACKAGE_TOO_LARGE' : 'PACKAGE_INVALID';
    const message = isLimit ? 'Task package is too large' : 'Task package has an unsafe entry';
    throw new TaskPackageArchiveError(code, message, error);
  }
  const code = errorCode(error);
  if (code !== undefined && !code.startsWith('Z_')) throw error;
  throw invalid('Task package is damaged', error);
}

function invalid(message: string, cause?: unknown): TaskPackageArchiveError {
  return new TaskPackageArchiveError('PACKAGE_INVALID', message, cause);
}

function tooLarge(message: string): TaskPackageArchiveError {
  return new TaskPackageArchiveError('PACKAGE_TOO_LARGE', message);
}
