import { constants, type Stats } from 'node:fs';
import { type FileHandle, lstat, open } from 'node:fs/promises';
import path from 'node:path';
import { isSameFile } from '#main/lib/system/open-examined.ts';

/** Says how much of a file is read. */
export interface ReadRule {
  /** The number of bytes that are kept. 0 keeps the whole file. */
  maxSize: number;
  /** The number of bytes that are kept from the start when the middle is cut out. */
  headSize?: number;
  /** Which end of a longer file is kept. By default, the middle is cut out. */
  mode?: 'head' | 'tail';
  /** Makes each kept part of a longer file begin and end with a whole line. */
  completeLines?: boolean;
}

export interface SourceContent {
  content: Buffer<ArrayBuffer>;
  fullSize: number;
  isCut: boolean;
}

const cutMarker = Buffer.from('\n\n... [truncated] ...\n\n');
const lineFeed = 10;
/** Without `O_NONBLOCK`, opening a named pipe would block until it has a writer. */
const openFlags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/**
 * Returns the status of `target` if it is a regular file below `root` and no link leads there, and otherwise undefined.
 * Throws if it is missing.
 */
export async function findRegularFile(root: string, target: string): Promise<Stats | undefined> {
  const relative = path.relative(root, target);
  const isOutside =
    relative === '..' || relative.startsWith(`..${path.sep}`) || path.isAbsolute(relative);
  if (isOutside) return undefined;
  const names = relative.split(path.sep).filter(Boolean);
  for (let depth = 0; depth < names.length; depth += 1) {
    const found = await lstat(path.join(root, ...names.slice(0, depth)));
    if (!found.isDirectory()) return undefined;
  }
  const found = await lstat(target);
  return found.isFile() ? found : undefined;
}

export async function hasRegularPath(root: string, target: string): Promise<boolean> {
  return (await findRegularFile(root, target)) !== undefined;
}

/**
 * Reads the part of a regular file that the rule keeps, and nothing of the rest. Throws if a link leads there from
 * `root`, even if somebody exchanges files meanwhile.
 */
export async function readSourceFile(
  file: string,
  { maxSize, headSize = 0, mode, completeLines = false }: ReadRule,
  root = path.dirname(file),
): Promise<SourceContent> {
  const handle = await open(file, openFlags);
  try {
    const opened = await handle.stat();
    const fullSize = opened.size;
    if (!isSameFile(opened, await findRegularFile(root, file)))
      throw new Error('Not a regular file');
    if (maxSize <= 0 || fullSize <= maxSize) {
      return { content: await readRange(handle, 0, fullSize), fullSize, isCut: false };
    }
    let head = mode === 'tail' ? 0 : maxSize;
    let tail = maxSize - head;
    if (!mode) {
      const start = Math.min(Math.max(headSize, 0), maxSize);
      const rest = maxSize - start - cutMarker.length;
      if (rest > 0) [head, tail] = [start, rest];
    }
    let first = await readRange(handle, 0, head);
    // The byte before the tail tells whether that begins with a whole line.
    let last = tail > 0 ? await readRange(handle, fullSize - tail - 1, fullSize) : Buffer.alloc(0);
    if (completeLines) {
      const start = last.indexOf(lineFeed);
      first = first.subarray(0, first.lastIndexOf(lineFeed) + 1);
      last = start < 0 ? Buffer.alloc(0) : last.subarray(start + 1);
    } else last = last.subarray(1);
    const parts = head > 0 && tail > 0 ? [first, cutMarker, last] : [first, last];
    return { content: Buffer.concat(parts), fullSize, isCut: true };
  } finally {
    await handle.close();
  }
}

/** Returns fewer bytes if the file has become shorter. */
async function readRange(
  handle: FileHandle,
  start: number,
  end: number,
): Promise<Buffer<ArrayBuffer>> {
  const buffer = Buffer.alloc(end - start);
  let filled = 0;
  while (filled < buffer.length) {
    const { bytesRead } = await handle.read(buffer, filled, buffer.length - filled, start + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return buffer.subarray(0, filled);
}
