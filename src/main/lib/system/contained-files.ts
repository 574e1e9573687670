import { type BigIntStats, constants } from 'node:fs';
import { type FileHandle, lstat, open, readdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { CodedError, errorCode } from '#shared/errors.ts';

export type ContainedReadCode = 'denied' | 'not_found' | 'too_large';

/** Says why a file below a folder was not read. A folder that was changed meanwhile counts as "denied". */
export class ContainedReadError extends CodedError {
  declare readonly code: ContainedReadCode;

  constructor(code: ContainedReadCode, options?: { cause?: unknown }) {
    super(code, options);
  }
}

export interface ContainedFile {
  absolute: string;
  size: number;
  /** The numbers that identify the file on its disk, even after it was renamed. */
  device: bigint;
  inode: bigint;
}

/** Without `O_NONBLOCK`, opening a named pipe would block until it has a writer. Windows has neither flag. */
const openFlags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/**
 * Returns the real path of `parent` or, with `name`, of that folder directly in it. Throws a `ContainedReadError` if
 * either is missing, a link or not a folder.
 */
export async function inspectContainedDirectory(parent: string, name?: string): Promise<string> {
  try {
    assertAllowed((await lstat(parent)).isDirectory());
    const root = await realpath(parent);
    if (name === undefined) return root;
    const directory = path.join(root, name);
    assertAllowed(path.dirname(directory) === root && path.basename(directory) === name);
    assertAllowed((await lstat(directory)).isDirectory());
    // On a disk that ignores case, the folder may have another name than the one that was asked for.
    assertAllowed((await realpath(directory)) === directory);
    return directory;
  } catch (error) {
    throw toReadError(error);
  }
}

/**
 * Finds a regular file below `root` by its relative path, whose separators are "/". Throws a `ContainedReadError` if the
 * path leads out of the folder or through a link.
 */
export async function inspectContainedFile(
  root: string,
  relativePath: string,
): Promise<ContainedFile> {
  try {
    const realRoot = await inspectContainedDirectory(root);
    const segments = relativePath.split('/');
    assertAllowed(segments.every(isPlainSegment));
    let current = realRoot;
    for (const segment of segments.slice(0, -1)) {
      current = path.join(current, segment);
      assertAllowed((await lstat(current)).isDirectory());
    }
    const absolute = path.join(realRoot, ...segments);
    const found = await lstat(absolute, { bigint: true });
    assertAllowed(found.isFile() && (await realpath(absolute)) === absolute);
    return { absolute, size: Number(found.size), device: found.dev, inode: found.ino };
  } catch (error) {
    throw toReadError(error);
  }
}

/**
 * Reads a regular file of at most `maxBytes` below `root`. Throws a `ContainedReadError` if it is larger, a link leads
 * there, or somebody exchanges the file during the read.
 */
export async function readContainedFile(
  root: string,
  relativePath: string,
  maxBytes: number,
  onOpened?: () => void,
): Promise<Buffer> {
  const file = await inspectContainedFile(root, relativePath);
  if (file.size > maxBytes) throw new ContainedReadError('too_large');
  let opened: BigIntStats | undefined;
  const content = await readRegularFile(file.absolute, maxBytes, (found) => {
    assertAllowed(isSameFile(file, found));
    opened = found;
    onOpened?.();
  });
  const current = await inspectContainedFile(root, relativePath);
  assertAllowed(opened !== undefined && isSameFile(current, opened));
  return content;
}

/**
 * Reads a regular file of at most `maxBytes`. Throws a `ContainedReadError` for anything else, such as a link. Unlike
 * `readContainedFile`, it does not check the folders on the way, which makes it fit for reading many files.
 */
export async function readRegularFile(
  file: string,
  maxBytes: number,
  onOpened?: (stats: BigIntStats) => void,
): Promise<Buffer> {
  try {
    // Windows cannot refuse links when it opens a file.
    if (!constants.O_NOFOLLOW) assertAllowed((await lstat(file)).isFile());
    const handle = await open(file, openFlags);
    try {
      const opened = await handle.stat({ bigint: true });
      assertAllowed(opened.isFile());
      onOpened?.(opened);
      if (opened.size > maxBytes) throw new ContainedReadError('too_large');
      return await readUpTo(handle, Number(opened.size), maxBytes);
    } finally {
      await handle.close();
    }
  } catch (error) {
    throw toReadError(error);
  }
}

/**
 * Returns the size of each file below the folder by its relative path, whose separators are "/". Throws a
 * `ContainedReadError` if there is anything but files and folders, such as a link, or more than `maxFiles`.
 */
export async function listContainedFiles(
  directory: string,
  maxFiles = Infinity,
): Promise<Map<string, number>> {
  const files = new Map<string, number>();
  const walk = async (folder: string, prefix: string): Promise<void> => {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const [absolute, relative] = [path.join(folder, entry.name), `${prefix}${entry.name}`];
      const found = await lstat(absolute);
      if (found.isDirectory()) await walk(absolute, `${relative}/`);
      else {
        assertAllowed(found.isFile());
        files.set(relative, found.size);
        if (files.size > maxFiles) throw new ContainedReadError('too_large');
      }
    }
  };
  try {
    await walk(await inspectContainedDirectory(directory), '');
    return files;
  } catch (error) {
    throw toReadError(error);
  }
}

/** Reads to the end of the file, which may have grown since its size was taken. */
async function readUpTo(handle: FileHandle, size: number, maxBytes: number): Promise<Buffer> {
  // One byte more than expected shows whether the file has grown.
  let content = Buffer.alloc(Math.min(size, maxBytes) + 1);
  for (let filled = 0; ;) {
    const { bytesRead } = await handle.read(content, filled, content.length - filled, filled);
    filled += bytesRead;
    // There was room for more than the file had at first, so this is its end.
    if (bytesRead === 0 || filled === size) return content.subarray(0, filled);
    if (filled > maxBytes) throw new ContainedReadError('too_large');
    if (filled === content.length) {
      const larger = Buffer.alloc(Math.min(filled * 2, maxBytes + 1));
      content.copy(larger);
      content = larger;
    }
  }
}

function isSameFile(expected: ContainedFile, { dev, ino }: BigIntStats): boolean {
  return expected.device === dev && expected.inode === ino;
}

function isPlainSegment(segment: string): boolean {
  return !['', '.', '..'].includes(segment) && !/[\0\\]/.test(segment);
}

function assertAllowed(isAllowed: boolean): void {
  if (!isAllowed) throw new ContainedReadError('denied');
}

function toReadError(error: unknown): ContainedReadError {
  if (error instanceof ContainedReadError) return error;
  return new ContainedReadError(errorCode(error) === 'ENOENT' ? 'not_found' : 'denied', {
    cause: error,
  });
}
