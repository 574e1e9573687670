import { open } from 'node:fs/promises';
import { readUpTo } from './model-manifest.ts';

/** The facts that are wanted come before the vocabulary, which fills megabytes. */
const headerBytes = 64 * 1024;
const uint32Type = 4;
const stringType = 8;
const arrayType = 9;
/** The size of each fixed type, by its number in the format. */
const sizes = [1, 1, 2, 2, 4, 4, 4, 1, undefined, undefined, 8, 8, 8];

/** Returns what a GGUF file says about its model. A file of another format says nothing. */
export async function readModelHeader(
  file: string,
): Promise<{ name?: string; contextLength?: number }> {
  const buffer = Buffer.alloc(headerBytes);
  const handle = await open(file, 'r');
  let length: number;
  try {
    length = await readUpTo(handle, buffer);
  } finally {
    await handle.close();
  }
  const entries = new Map<string, unknown>();
  try {
    readEntries(buffer.subarray(0, length), entries);
  } catch (error) {
    // The header is longer than what was read, or damaged.
    if (!(error instanceof RangeError)) throw error;
  }
  const name = entries.get('general.name');
  const contextLength = entries.get(
    `${String(entries.get('general.architecture'))}.context_length`,
  );
  return {
    ...(typeof name === 'string' && name.trim() !== '' && { name: name.trim() }),
    ...(typeof contextLength === 'number' && contextLength > 0 && { contextLength }),
  };
}

function readEntries(buffer: Buffer, entries: Map<string, unknown>): void {
  if (buffer.toString('latin1', 0, 4) !== 'GGUF') return;
  let position = 24;
  const skip = (length: number): number => {
    const start = position;
    position += length;
    if (position > buffer.length) throw new RangeError('The header goes on');
    return start;
  };
  const readText = (): string => {
    const length = Number(buffer.readBigUInt64LE(skip(8)));
    const start = skip(length);
    return buffer.toString('utf8', start, start + length);
  };
  const readValue = (type: number): unknown => {
    if (type === stringType) return readText();
    if (type === arrayType) {
      const itemType = buffer.readUInt32LE(skip(4));
      for (let left = buffer.readBigUInt64LE(skip(8)); left > 0n; left -= 1n) readValue(itemType);
      return undefined;
    }
    const size = sizes[type];
    if (!size) throw new RangeError(`Unknown type ${type}`);
    const start = skip(size);
    return type === uint32Type ? buffer.readUInt32LE(start) : undefined;
  };
  for (let left = buffer.readBigUInt64LE(16); left > 0n; left -= 1n) {
    const key = readText();
    entries.set(key, readValue(buffer.readUInt32LE(skip(4))));
  }
}
