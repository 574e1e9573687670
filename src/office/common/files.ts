import { randomUUID } from 'node:crypto';
import * as fs from 'node:fs';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { InputError } from './input-error.ts';

export const megabyte = 1024 * 1024;
const maxFileBytes = 100 * megabyte;
const longestExcelPath = 218;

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

/**
 * Replaces the file in one step, so that a failure leaves the previous version intact. Where only the file itself may
 * be written, and not its folder, the file is overwritten.
 */
export function writeOutputFile(
  file: string,
  content: Uint8Array,
  rename: typeof fs.renameSync = fs.renameSync,
): void {
  if (findRealPath(path.resolve(file)) !== process.env.NUVIKWORK_CHANGED_FILE) assertAllowed(file);
  assertOpensInExcel(path.resolve(file));
  const previous = fs.statSync(file, { throwIfNoEntry: false });
  const target = previous ? fs.realpathSync(file) : file;
  if (previous) {
    if (hasLockFile(target)) throw openElsewhereError(file);
    // Renaming would bypass the file's write protection.
    fs.accessSync(target, fs.constants.W_OK);
  }
  fs.mkdirSync(path.dirname(target), { recursive: true });
  const temporary = path.join(path.dirname(target), `.${randomUUID()}.tmp`);
  try {
    fs.writeFileSync(temporary, content, { mode: previous?.mode });
    replaceFile(temporary, target, rename);
  } catch (error) {
    if (previous && errorCode(error) === 'EROFS') return overwrite(target, content);
    // The temporary file means nothing to the caller, who may have to ask for access to the folder.
    const folder = path.dirname(path.resolve(target));
    if (error instanceof Error) error.message = error.message.replaceAll(temporary, folder);
    throw error;
  } finally {
    fs.rmSync(temporary, { force: true });
  }
}

/** Writes over the file, and restores it if that fails. */
function overwrite(file: string, content: Uint8Array): void {
  const previous = fs.readFileSync(file);
  try {
    fs.writeFileSync(file, content);
  } catch (error) {
    fs.writeFileSync(file, previous);
    throw error;
  }
}

/**
 * Returns whether an Office program has left a mark that it has the document open, maybe on another computer. Word
 * replaces the first letters of long names in it.
 */
function hasLockFile(file: string): boolean {
  const { dir, base } = path.parse(file);
  const marks = [`~$${base}`, `~$${base.slice(1)}`, `~$${base.slice(2)}`, `.~lock.${base}#`];
  return marks.some((mark) => fs.existsSync(path.join(dir, mark)));
}

function openElsewhereError(file: string): InputError {
  return new InputError(
    `${file} is open in another program, maybe on another computer, so it was left as it is. Ask the user to save and ` +
      'close it there, or save under a new name. If it is open nowhere, an Office program has left the lock file ' +
      '(~$… or .~lock…#) beside it, which the user can delete.',
  );
}

/** Throws if the path is too long for Excel on Windows, which the folder of a task can nearly be. */
export function assertOpensInExcel(file: string, platform: string = process.platform): void {
  if (platform !== 'win32' || !/\.xlsx$/i.test(file) || file.length <= longestExcelPath) return;
  const excess = file.length - longestExcelPath;
  throw new InputError(
    `Excel cannot open a file whose path is this long. Choose a name that is ${excess} characters shorter, or another folder.`,
  );
}

/** Replaces a file. Windows refuses this while a virus scanner has the file open, which is short, or Word. */
function replaceFile(source: string, target: string, rename: typeof fs.renameSync): void {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return rename(source, target);
    } catch (error) {
      const isInUse = /^(?:EPERM|EACCES|EBUSY)$/.test(errorCode(error) ?? '');
      if (!isInUse || !fs.existsSync(target)) throw error;
      if (attempt === 5) throw openElsewhereError(target);
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 100);
    }
  }
}

/** Returns whether the approval names this file, so that the script may read it in any folder. */
function isAttached(file: string): boolean {
  const attached = JSON.parse(process.env.NUVIKWORK_ATTACHED_FILES ?? '[]') as string[];
  return attached.length > 0 && attached.includes(findRealPath(path.resolve(file)));
}

/**
 * Throws if the file is hidden, or lies outside the only folder that the user's approval covers. The application sets the
 * variable when it starts a script on such an approval.
 */
function assertAllowed(file: string): void {
  const folder = process.env.NUVIKWORK_ONLY_FOLDER;
  if (!folder) return;
  const fromFolder = path.relative(fs.realpathSync(folder), findRealPath(path.resolve(file)));
  const isHidden = fromFolder.split(/[/\\]/).some((segment) => segment.startsWith('.'));
  if (!isHidden && !path.isAbsolute(fromFolder)) return;
  throw new InputError(
    `${file} is hidden or outside the task's folder, which the user has not allowed. Copy it into the folder first.`,
  );
}

function findRealPath(file: string): string {
  // This throws for a link to a missing file, which nobody can judge.
  const entry = fs.lstatSync(file, { throwIfNoEntry: false });
  return entry
    ? fs.realpathSync(file)
    : path.join(findRealPath(path.dirname(file)), path.basename(file));
}
