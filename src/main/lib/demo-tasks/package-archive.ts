import { createReadStream } from 'node:fs';
import type * as z from 'zod';
import {
  assertNoArchivePathCollisions,
  validateArchiveEntry,
} from '#main/lib/apps/packages/archive/entry-paths.ts';
import { AppPackageError } from '#main/lib/apps/packages/errors.ts';
import { Archive } from '#platform/reader-process/archive.ts';
import type { ArchiveEntry } from '#platform/reader-process/requests.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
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

/** The files of a package whose names, types and declared sizes are safe. */
export class TaskPackageArchive {
  readonly #archive: Archive;
  readonly #entries: ReadonlyMap<string, ArchiveEntry>;

  private constructor(archive: Archive, entries: ReadonlyMap<string, ArchiveEntry>) {
    this.#archive = archive;
    this.#entries = entries;
  }

  /** Throws if the archive has unsafe entries or too many. */
  static async open(packagePath: string): Promise<TaskPackageArchive> {
    const { maxEntries, maxTotalUncompressedBytes: maxBytes } = entryLimits;
    const archive = await Archive.open(packagePath, { maxEntries, maxBytes }).catch(refuseDamaged);
    return new TaskPackageArchive(archive, readEntries(archive));
  }

  async readJson<Value>(name: string, schema: z.ZodType<Value>): Promise<Value> {
    const text = await this.readText(name, taskPackageLimits.maxDocumentBytes);
    const { success, data } = schema.safeParse(parseJson(text));
    if (!success) throw invalid(`Task package ${name} is malformed`);
    return data;
  }

  async readText(name: string, maxBytes: number): Promise<string> {
    const entry = this.#require(name);
    if (entry.size > maxBytes) throw tooLarge(`Task package entry ${name} is too large`);
    return (await this.#archive.read(entry).catch(refuseDamaged)).toString();
  }

  /** Unpacks entries into new files below the directory. Throws if one is missing or not as large as its `size`. */
  async extract(
    directory: string,
    files: readonly { name: string; target: string; size?: number }[],
  ): Promise<void> {
    const entries = files.map(({ name, target, size }) => {
      const entry = this.#require(name);
      if (size === undefined || entry.size === size) return [entry, target] as const;
      throw invalid(`Task package entry ${name} does not have the size in the document`);
    });
    await this.#archive.unpack(directory, entries).catch(refuseDamaged);
  }

  #require(name: string): ArchiveEntry {
    const entry = this.#entries.get(name.normalize('NFC'));
    if (!entry) throw invalid(`Task package entry ${name} is missing`);
    return entry;
  }
}

/** Returns the files by their names. Throws at a link and at a path that leads out of the archive. */
function readEntries({ entries }: Archive): Map<string, ArchiveEntry> {
  try {
    const files = new Map<string, ArchiveEntry>();
    const records = entries.map((entry) => {
      const record = validateArchiveEntry(entry, entryLimits);
      // Git runs programs that the settings of a repository name, even to show its state.
      if (gitFolder.test(record.canonicalPath)) throw invalid('Task package has an unsafe entry');
      if (record.kind === 'file') files.set(record.canonicalPath, entry);
      return record;
    });
    assertNoArchivePathCollisions(records);
    return files;
  } catch (error) {
    return refuseDamaged(error);
  }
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
  if (!hasErrorCode(error, 'ARCHIVE_REFUSED')) throw error;
  const isTooLarge = error instanceof CodedError && error.trpcDetails?.limit !== undefined;
  throw isTooLarge
    ? tooLarge('Task package is too large')
    : invalid('Task package is damaged', error);
}

function invalid(message: string, cause?: unknown): TaskPackageArchiveError {
  return new TaskPackageArchiveError('PACKAGE_INVALID', message, cause);
}

function tooLarge(message: string): TaskPackageArchiveError {
  return new TaskPackageArchiveError('PACKAGE_TOO_LARGE', message);
}
