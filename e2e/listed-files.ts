import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';

/** Returns the files in a folder and its subfolders. Running programs may add and remove some meanwhile. */
export function listFiles(folder: string): string[] {
  const entries = unlessGone(() => readdirSync(folder, { withFileTypes: true })) ?? [];
  return entries.flatMap((entry) => {
    const file = path.join(folder, entry.name);
    if (entry.isDirectory()) return listFiles(file);
    return entry.isFile() ? [file] : [];
  });
}

export function listFilesWith(folder: string, text: string): string[] {
  return listFiles(folder).filter((file) => unlessGone(() => readFileSync(file))?.includes(text));
}

function unlessGone<Result>(read: () => Result): Result | undefined {
  try {
    return read();
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
