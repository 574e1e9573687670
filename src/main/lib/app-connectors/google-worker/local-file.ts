import type { Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import { lookup } from 'mime-types';
import { assertUnmoved, readJudgedFile } from '#platform/system/judged-path.ts';

export interface LocalFile {
  filename: string;
  mimeType: string;
  content: Buffer;
}

/** Reads a file that the user has approved by this real path. `argument` names it in error messages. */
export async function readLocalFile(
  file: string,
  { argument, maxBytes }: { argument: string; maxBytes: number },
): Promise<LocalFile> {
  const { size } = await statLocalFile(file, argument);
  if (size > maxBytes) {
    const limit = Math.floor(maxBytes / 1_000_000);
    throw new Error(`${argument} is larger than ${limit} MB: ${file}`);
  }
  const filename = path.basename(file);
  const mimeType = lookup(filename) || 'application/octet-stream';
  return { filename, mimeType, content: await readJudgedFile(await assertUnmoved(file)) };
}

/** Throws unless the path names a file. */
export async function statLocalFile(file: string, argument: string): Promise<Stats> {
  if (!path.isAbsolute(file)) throw new Error(`${argument} must be an absolute path: ${file}`);
  const stats = await stat(file).catch(() => undefined);
  if (!stats?.isFile()) throw new Error(`${argument} is not a file: ${file}`);
  return stats;
}
