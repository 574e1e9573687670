import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { copyFile, lstat, mkdir, readdir, realpath, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { skillFolderPath } from '../../skills/skill-directories.ts';
import { readNamedSkillMd, skillDocumentPath } from '../../skills/skill-document.ts';

interface CommitRequest {
  folderName: string;
  /** The skills root to install into. */
  userRoot: string;
  /** Roots whose names are also taken. */
  builtinRoots: readonly string[];
  /** The prepared skill folder. */
  sourceDir: string;
  verify?: () => Promise<void>;
  /** Throws once the installation may no longer proceed. */
  assertCommit?: () => void;
}

const locks = new KeyedMutex();

/** Returns a key that is equal for names which some file system takes for the same. */
export function nameKey(name: string): string {
  return name.normalize('NFKC').toLowerCase();
}

/** Throws if the root already has a skill in that folder, or another one of the same runtime name. */
export async function checkNames(
  root: string,
  folderName: string,
  runtimeName?: string,
  { allowExactFolder = false } = {},
): Promise<void> {
  for (const entry of await listEntries(root)) {
    const isExact = entry === folderName;
    if (nameKey(entry) === nameKey(folderName) && !(allowExactFolder && isExact)) {
      throw new CodedError('SKILL_TARGET_EXISTS', { details: { kind: 'skill', folderName } });
    }
    if (runtimeName === undefined || isExact || entry.startsWith('.')) continue;
    const name = await readRuntimeName(path.join(root, entry)).catch(() => undefined);
    if (name !== undefined && nameKey(name) === nameKey(runtimeName)) {
      const details = { kind: 'skill', name: runtimeName, folderName: entry };
      throw new CodedError('SKILL_RUNTIME_NAME_CONFLICT', { details });
    }
  }
}

/** Runs one change of a skills root at a time. Paths that lead to the same root share the lock. */
export async function withSkillRoot<Result>(
  root: string,
  task: () => Promise<Result>,
): Promise<Result> {
  await mkdir(root, { recursive: true, mode: 0o700 });
  if (!(await stat(root)).isDirectory()) throw new Error(`${root} is not a directory`);
  return locks.run(await realpath(root), task);
}

/** Installs a new skill. It appears under its name only when it is complete. */
export async function commitSkillDirectory(request: CommitRequest): Promise<void> {
  const { folderName, userRoot, builtinRoots, sourceDir, verify, assertCommit } = request;
  const target = skillFolderPath(userRoot, folderName);
  await withSkillRoot(userRoot, async () => {
    if (!(await stat(sourceDir)).isDirectory()) throw new CodedError('SKILL_PACKAGE_INVALID');
    const runtimeName = await readRuntimeName(sourceDir);
    for (const root of [...builtinRoots, userRoot]) {
      await checkNames(root, folderName, runtimeName);
    }
    await verify?.();
    assertCommit?.();
    // A crash leaves this folder, which `recoverInterruptedInstalls` removes.
    const staged = path.join(userRoot, `.new-${folderName}-${randomUUID()}`);
    try {
      await mkdir(staged, { mode: 0o755 });
      await copyDirectoryContentsExclusive(sourceDir, staged);
      assertCommit?.();
      if (await lstat(target).catch(() => undefined)) throw new CodedError('SKILL_TARGET_EXISTS');
      await renameWithRetry(staged, target);
    } finally {
      await rm(staged, { recursive: true, force: true });
    }
  });
}

/** Copies files and folders. Throws rather than overwrite a file or follow a link. */
export async function copyDirectoryContentsExclusive(
  source: string,
  destination: string,
): Promise<void> {
  for (const entry of await readdir(source, { withFileTypes: true })) {
    const from = path.join(source, entry.name);
    const to = path.join(destination, entry.name);
    if (entry.isDirectory()) {
      await mkdir(to);
      await copyDirectoryContentsExclusive(from, to);
    } else if (entry.isFile()) {
      await copyFile(from, to, constants.COPYFILE_EXCL);
    } else {
      throw new CodedError('SKILL_PACKAGE_INVALID', { details: { reason: 'link' } });
    }
  }
}

async function readRuntimeName(directory: string): Promise<string | undefined> {
  return (await readNamedSkillMd(skillDocumentPath(directory)))?.header.name;
}

async function listEntries(root: string): Promise<string[]> {
  try {
    return await readdir(root);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}
