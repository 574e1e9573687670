import { isUtf8 } from 'node:buffer';
import { readFile, stat } from 'node:fs/promises';
import { errorCode } from '#shared/errors.ts';

const maxComparedBytes = 256 * 1024;

/**
 * Returns the file that a write would replace, or undefined if there is none. `text` is missing when the file
 * is large, binary or unreadable. It has no byte order mark, as what an agent writes has none.
 */
export async function readReplacedFile(file: string): Promise<{ text?: string } | undefined> {
  try {
    const stats = await stat(file);
    if (!stats.isFile() || stats.size > maxComparedBytes) return {};
    const bytes = await readFile(file);
    return isUtf8(bytes) && !bytes.includes(0) ? { text: new TextDecoder().decode(bytes) } : {};
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? undefined : {};
  }
}
