import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

/** Replaces the file in one step: a crash leaves the old content or the new. Only its owner can read it. */
export function writePrivateFile(file: string, text: string): void {
  const temporary = `${file}.${process.pid}.tmp`;
  writeFileSync(temporary, text, { mode: 0o600, flush: true });
  renameSync(temporary, file);
}

/** The text of the file; undefined when there is none. */
export function readFileIfThere(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

export function readJsonFile(file: string): unknown {
  return parseJson(readFileIfThere(file) ?? '');
}
