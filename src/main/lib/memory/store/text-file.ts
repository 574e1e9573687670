import { readFileSync } from 'node:fs';
import { decodeText } from '#shared/decode-text.ts';
import { errorCode } from '#shared/errors.ts';

/**
 * Returns undefined if the file does not exist. A turn waits for these files of a few kilobytes, and handing them
 * to the thread pool takes much longer than reading them.
 */
export function readTextFile(file: string): string | undefined {
  return readBytes(file)?.toString();
}

/**
 * Reads a file that will be written back. An editor may have saved it in another encoding, which would otherwise be
 * lost.
 */
export async function readEditedTextFile(file: string): Promise<string | undefined> {
  const bytes = readBytes(file);
  return bytes && decodeText(bytes);
}

function readBytes(file: string): Buffer | undefined {
  try {
    return readFileSync(file);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
