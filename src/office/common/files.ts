import { randomUUID } from 'node:crypto';
import * as fs from 'node:fs';
import path from 'node:path';
import { InputError } from './input-error.ts';

export const megabyte = 1024 * 1024;
const maxFileBytes = 100 * megabyte;

/** Returns the content of a regular file. Throws if it is missing or too large. */
export function readInputFile(file: string): Buffer {
  const stats = fs.statSync(file, { throwIfNoEntry: false });
  if (!stats?.isFile()) throw new InputError(`There is no file at ${path.resolve(file)}.`);
  if (stats.size > maxFileBytes) {
    const size = Math.round(stats.size / megabyte);
    throw new InputError(
      `${file} is too large (${size} MB, the limit is ${maxFileBytes / megabyte} MB). Ask for a smaller part of it.`,
    );
  }
  return fs.readFileSync(file);
}

/** Replaces the file in one step, so that a failure leaves the previous version intact. */
export function writeOutputFile(file: string, content: Uint8Array): void {
  const previous = fs.statSync(file, { throwIfNoEntry: false });
  const target = previous ? fs.realpathSync(file) : file;
  // Renaming would bypass the file's write protection.
  if (previous) fs.accessSync(target, fs.constants.W_OK);
  fs.mkdirSync(path.dirname(target), { recursive: true });
  const temporary = path.join(path.dirname(target), `.${randomUUID()}.tmp`);
  try {
    fs.writeFileSync(temporary, content, { mode: previous?.mode });
    fs.renameSync(temporary, target);
  } finally {
    fs.rmSync(temporary, { force: true });
  }
}
