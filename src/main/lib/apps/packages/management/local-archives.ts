import { constants } from 'node:fs';
import { lstat, open } from 'node:fs/promises';
import path from 'node:path';
import { defaultPackageLimits } from '../../constants.ts';
import { readCollectionMember } from '../archive/collections.ts';
import { mapInspectionError, packageInvalid } from './errors.ts';

const extension = '.nkapp';
const maxFileNameLength = 255;

/** Throws unless the path is that of a file that can be a package. Links are refused. */
export async function validateLocalAppInstallFile(file: string): Promise<void> {
  const name = path.basename(file);
  if (!path.isAbsolute(file) || !isPackageFileName(name)) {
    throw packageInvalid('Expected an absolute host path to a .nkapp file');
  }
  const stats = await lstat(file).catch(() => undefined);
  if (stats?.isFile() && stats.size > 0) return;
  throw packageInvalid('Expected a regular non-empty NKAPP file');
}

export function isPackageFileName(name: string): boolean {
  return name.length <= maxFileNameLength && path.extname(name).toLowerCase() === extension;
}

/** Matches the path of a package in a collection, which looks like one in a folder. */
const memberPath = /^(?=.*\.nkapp$)(.+?\.nkapp)[/\\](.+\.nkapp)$/i;

/** Reads a package that the user has chosen, also one in a collection. Throws if the file changes meanwhile. */
export async function readLocalArchive(
  file: string,
  signal?: AbortSignal,
): Promise<{ fileName: string; content: Buffer }> {
  signal?.throwIfAborted();
  const [, collection, member] = memberPath.exec(file) ?? [];
  if (collection && member && (await lstat(collection).catch(() => undefined))?.isFile()) {
    const { content } = await readLocalArchive(collection, signal);
    const archive = await readCollectionMember(content, member).catch((error: unknown) => {
      throw mapInspectionError(error);
    });
    return { fileName: path.basename(member), content: archive };
  }
  await validateLocalAppInstallFile(file);
  const content = await readStableFile(file, {
    maxBytes: defaultPackageLimits.maxArchiveBytes,
    ...(signal && { signal }),
    refuse: (problem) => packageInvalid(problems[problem]),
  });
  return { fileName: path.basename(file), content };
}

const problems = {
  empty: 'Expected a non-empty NKAPP file',
  tooLarge: 'The NKAPP file is too large',
  changed: 'NKAPP file changed while reading',
};

interface ReadOptions {
  readonly maxBytes: number;
  readonly signal?: AbortSignal;
  /** Returns the error to throw. */
  readonly refuse: (problem: keyof typeof problems) => Error;
}

/** Reads a regular file as a whole, and never a mixture of two versions of it. Links are refused. */
export async function readStableFile(
  file: string,
  { maxBytes, signal, refuse }: ReadOptions,
): Promise<Buffer> {
  signal?.throwIfAborted();
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants;
  const handle = await open(file, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  try {
    const stats = await handle.stat();
    if (!stats.isFile() || stats.size === 0) throw refuse('empty');
    if (stats.size > maxBytes) throw refuse('tooLarge');
    const content = Buffer.alloc(stats.size);
    for (let done = 0; done < content.length;) {
      signal?.throwIfAborted();
      const { bytesRead } = await handle.read(content, done, content.length - done, done);
      if (bytesRead === 0) throw refuse('changed');
      done += bytesRead;
    }
    const after = await handle.stat();
    const isUnchanged =
      after.size === stats.size &&
      after.mtimeMs === stats.mtimeMs &&
      after.ctimeMs === stats.ctimeMs;
    if (!isUnchanged) throw refuse('changed');
    signal?.throwIfAborted();
    return content;
  } finally {
    await handle.close();
  }
}

/** Returns the packages that are named on a command line. Options, links and other files are ignored. */
export function parseExternalAppPaths(
  args: readonly string[],
  workingDirectory: string,
  platform: NodeJS.Platform,
): string[] {
  const isWindows = platform === 'win32';
  const rules = isWindows ? path.win32 : path.posix;
  const found = new Map<string, string>();
  for (const argument of args) {
    const text = argument.replace(/^"(.*)"$/s, '$1');
    const isIgnored =
      text.startsWith('-') ||
      text.includes('\0') ||
      text.includes('://') ||
      rules.extname(text).toLowerCase() !== extension ||
      // Such a path depends on the current folder of that drive.
      (isWindows && /^[a-z]:(?![/\\])/i.test(text));
    if (isIgnored) continue;
    const file = rules.isAbsolute(text)
      ? rules.normalize(text)
      : rules.resolve(workingDirectory, text);
    if (isWindows && !/^(?:[a-z]:[/\\]|\\\\)/i.test(file)) continue;
    found.set(isWindows ? file.toLowerCase() : file, file);
  }
  return [...found.values()];
}
