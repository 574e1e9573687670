import { randomUUID } from 'node:crypto';
import * as fs from 'node:fs';
import path from 'node:path';
import { checkFolderMark, checkFolderName } from '#shared/files/check-folder.ts';
import { InputError } from './input-error.ts';

export const megabyte = 1024 * 1024;
const maxFileBytes = 100 * megabyte;

/** Returns the content of a regular file. Throws if it is missing or too large. */
export function readInputFile(file: string): Buffer {
  if (!isAttached(file)) assertAllowed(file);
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
  assertAllowed(file);
  const previous = fs.statSync(file, { throwIfNoEntry: false });
  const target = previous ? fs.realpathSync(file) : file;
  // Renaming would bypass the file's write protection.
  if (previous) fs.accessSync(target, fs.constants.W_OK);
  makeFolder(path.dirname(target));
  const temporary = path.join(path.dirname(target), `.${randomUUID()}.tmp`);
  try {
    fs.writeFileSync(temporary, content, { mode: previous?.mode });
    fs.renameSync(temporary, target);
  } finally {
    fs.rmSync(temporary, { force: true });
  }
}

function makeFolder(folder: string): void {
  const isNew = fs.mkdirSync(folder, { recursive: true }) !== undefined;
  if (!isNew || path.basename(folder) !== checkFolderName) return;
  fs.writeFileSync(path.join(folder, '.gitignore'), checkFolderMark);
}

/** Returns whether the user has attached the file, so that an approved script may read it in any folder. */
function isAttached(file: string): boolean {
  const attached = JSON.parse(process.env.NUVIKWORK_ATTACHED_FILES ?? '[]') as string[];
  return attached.length > 0 && attached.includes(findRealPath(path.resolve(file)));
}

/**
 * Throws if the file lies outside the only folder that the user's approval covers. The application sets the variable
 * when it starts a script on such an approval.
 */
function assertAllowed(file: string): void {
  const folder = process.env.NUVIKWORK_ONLY_FOLDER;
  if (!folder) return;
  const fromFolder = path.relative(fs.realpathSync(folder), findRealPath(path.resolve(file)));
  if (!/^\.\.(?:[/\\]|$)/.test(fromFolder) && !path.isAbsolute(fromFolder)) return;
  throw new InputError(
    `${file} is outside the task's folder, which the user has not allowed. Copy it into the folder first.`,
  );
}

function findRealPath(file: string): string {
  // This throws for a link to a missing file, which nobody can judge.
  const entry = fs.lstatSync(file, { throwIfNoEntry: false });
  return entry
    ? fs.realpathSync(file)
    : path.join(findRealPath(path.dirname(file)), path.basename(file));
}
