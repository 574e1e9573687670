import { constants } from 'node:fs';
import { type FileHandle, open, readlink, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { CodedError, errorCode } from '#shared/errors.ts';
import { toWindowsPath } from './shell-paths.ts';

declare const judged: unique symbol;

/**
 * A real path, with all links resolved, as the rules have checked it and the user has seen it. What is then allowed
 * happens to exactly this path: the functions below throw `PATH_HAS_MOVED` if a link has been put into it since.
 */
export type JudgedPath = string & { readonly [judged]: true };

const movedMessage = 'The path leads somewhere else by now, so nothing was done. Look again';

/** Resolves all links of a path, whether or not the file exists. Do this once, before the path is judged. */
export async function resolveJudgedPath(file: string, base = process.cwd()): Promise<JudgedPath> {
  const expanded =
    file === '~' || file.startsWith('~/') ? homedir() + file.slice(1) : fromShell(file);
  const missing: string[] = [];
  for (let current = path.resolve(base, expanded); ; current = path.dirname(current)) {
    try {
      return path.join(await realpath(current), ...missing) as JudgedPath;
    } catch (error) {
      if (errorCode(error) !== 'ENOENT' || current === path.dirname(current)) throw error;
      missing.unshift(path.basename(current));
    }
  }
}

/** Agents copy paths from the output of bash, which writes "/c/Users" on Windows. */
function fromShell(file: string): string {
  return process.platform === 'win32' && /^\/[a-z](?:\/|$)/i.test(file)
    ? toWindowsPath(file)
    : file;
}

/** Like `resolveJudgedPath`, but keeps a link at the end of the path, which a deletion removes in place of its target. */
export async function resolveJudgedEntry(file: string, base?: string): Promise<JudgedPath> {
  const { dir, base: name } = path.parse(path.resolve(base ?? process.cwd(), file));
  return path.join(await resolveJudgedPath(dir), name) as JudgedPath;
}

/** Takes back a judged path that has been sent as text, such as to a worker. Throws if it is no longer a real one. */
export async function assertUnmoved(file: string): Promise<JudgedPath> {
  const current = await resolveJudgedPath(file);
  if (current !== file) throw movedError();
  return current;
}

/** Opens an existing file or folder for reading. What is then read through the handle is what was judged. */
export async function openJudgedPath(file: JudgedPath): Promise<FileHandle> {
  // Opening a pipe must not wait for its writer.
  const flags = constants.O_RDONLY | constants.O_NONBLOCK | constants.O_NOFOLLOW;
  const handle = await open(file, flags).catch((error: unknown) => {
    throw errorCode(error) === 'ELOOP' ? movedError() : error;
  });
  try {
    if (await isAt(handle, file)) return handle;
    throw movedError();
  } catch (error) {
    await handle.close();
    throw error;
  }
}

export async function readJudgedFile(
  file: JudgedPath,
  signal?: AbortSignal,
): Promise<Buffer<ArrayBuffer>> {
  const handle = await openJudgedPath(file);
  try {
    return await handle.readFile({ signal });
  } finally {
    await handle.close();
  }
}

/**
 * Runs `work` with a path that keeps naming what lies at the judged path now, for functions that take no handle. Only
 * Linux offers such a path. Elsewhere, `work` gets the judged path right after it was checked.
 */
export async function withPinnedPath<Result>(
  file: JudgedPath,
  work: (pinned: string) => Promise<Result>,
): Promise<Result> {
  // Windows opens no folders.
  if (process.platform !== 'linux') return work(await assertUnmoved(file));
  const handle = await openJudgedPath(file);
  const pinned = `/proc/self/fd/${handle.fd}`;
  try {
    return await work(pinned);
  } catch (error) {
    // The agent and the user know the file by its real path.
    if (error instanceof Error) error.message = error.message.replaceAll(pinned, file);
    throw error;
  } finally {
    await handle.close();
  }
}

async function isAt(handle: FileHandle, file: JudgedPath): Promise<boolean> {
  if (process.platform === 'linux') return (await readlink(`/proc/self/fd/${handle.fd}`)) === file;
  const [opened, current] = await Promise.all([
    handle.stat({ bigint: true }),
    stat(file, { bigint: true }),
  ]);
  const isSame = opened.ino === current.ino && opened.dev === current.dev;
  return isSame && (await realpath(file)) === file;
}

export function movedError(): CodedError {
  return new CodedError('PATH_HAS_MOVED', { message: movedMessage });
}
