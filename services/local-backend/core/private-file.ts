import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

const heldFileCodes = ['EBUSY', 'EPERM', 'EACCES'];
const retryDelaysMs = process.platform === 'win32' ? [5, 10, 20, 50, 100] : [];

/** Replaces the file atomically and makes it readable by its owner only. */
export function writePrivateFile(file: string, text: string): void {
  const temporary = `${file}.${process.pid}.tmp`;
  writeFileSync(temporary, text, { mode: 0o600, flush: true });
  moveFile(temporary, file);
}

/** Renames a file. On Windows, a virus scanner may hold one for a moment after it was written. */
export function moveFile(
  source: string,
  target: string,
  { rename = renameSync, delaysMs = retryDelaysMs } = {},
): void {
  for (const delayMs of delaysMs) {
    try {
      return rename(source, target);
    } catch (error) {
      if (!heldFileCodes.includes(errorCode(error) ?? '')) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, delayMs);
    }
  }
  rename(source, target);
}

/**
 * Removes what earlier processes have left in the folder because they were killed during a write. Follows no links, and
 * leaves out the folders that match `foreign`.
 */
export async function removeUnfinishedWrites(folder: string, foreign: RegExp): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const file = path.join(folder, entry.name);
    const [, writer] = /\.(\d+)\.tmp$/.exec(entry.name) ?? [];
    if (entry.isDirectory()) {
      if (!foreign.test(file)) await removeUnfinishedWrites(file, foreign);
    } else if (writer && !isProcessAlive(Number(writer))) await rm(file, { force: true });
  }
}

/** Another process that writes to the folder may not have finished yet. */
function isProcessAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return errorCode(error) === 'EPERM';
  }
}

/** Returns the text of the file, or undefined if it does not exist. */
export function readFileIfExists(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

export function readJsonFile(file: string): unknown {
  return parseJson(readFileIfExists(file) ?? '');
}
