import { copyFile, cp, lstat, mkdir, readdir, rename, rm, unlink } from 'node:fs/promises';
import { constants } from 'node:fs';
import path from 'node:path';
import { delay } from '#shared/async/abort.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { MANIFEST_FILE } from '../manifest.ts';
import { RUNTIME_STATE_FILES, stagingRootOf } from '../paths.ts';

/** A virus scanner, an indexer or the ending process of a package may hold a directory for a moment. */
const renameDelaysMs = [50, 100, 200, 400, 800];
const busyCodes = new Set(['EBUSY', 'EPERM', 'EACCES', 'ENOTEMPTY']);

export interface SwapDeps {
  log: CategoryLogger;
  rename?: typeof rename;
  renameDelaysMs?: readonly number[];
  assertOwner?: () => void;
  /** Makes the packages known as they are on the disk. */
  refresh: () => Promise<void>;
}

/** Where an operation keeps what it moves. A crash leaves these directories to `recoverInterruptedSwaps`. */
export interface StagedPackage {
  target: string;
  directory: string;
  next: string;
  previous: string;
  removed: string;
}

export function stagePackage(installRoot: string, target: string): StagedPackage {
  const directory = path.join(stagingRootOf(installRoot), path.basename(target));
  return {
    target,
    directory,
    next: path.join(directory, 'next'),
    previous: path.join(directory, 'previous'),
    removed: path.join(directory, 'removed'),
  };
}

/**
 * Replaces the target by the package, or puts it there if nothing is installed. At every moment, either the target or
 * `previous` is a whole package. If `activate` fails, the previous version comes back.
 */
export async function swapPackage(
  packageDir: string,
  staged: StagedPackage,
  activate: () => Promise<void>,
  deps: SwapDeps,
): Promise<void> {
  const { target, directory, next, previous } = staged;
  await mkdir(path.dirname(target), { recursive: true, mode: 0o700 });
  // An earlier swap may have failed to put the previous version back. This is its only copy.
  await restorePrevious(staged);
  await rm(directory, { recursive: true, force: true, maxRetries: 3 });
  await mkdir(directory, { recursive: true, mode: 0o700 });
  await cp(packageDir, next, { recursive: true, verbatimSymlinks: true });
  const isUpdate = await pathExists(target);
  if (isUpdate) {
    await carryOverRuntimeFiles(target, next, deps);
    await renameDirWithRetry(target, previous, deps, 'set-aside');
  }
  try {
    await renameDirWithRetry(next, target, deps, 'publish');
  } catch (error) {
    if (isUpdate) await rename(previous, target);
    throw error;
  }
  try {
    await activate();
  } catch (error) {
    await rollbackSwapAfterActivationFailure(staged, isUpdate, deps);
    throw error;
  }
  await removeStaged(staged, deps.log);
}

/** Puts the previous version back if the target is missing. Returns whether it did. */
export async function restorePrevious({ target, previous }: StagedPackage): Promise<boolean> {
  if ((await pathExists(target)) || !(await pathExists(previous))) return false;
  await rename(previous, target);
  return true;
}

export async function removeStaged(
  { directory }: StagedPackage,
  log: Pick<CategoryLogger, 'warn'>,
): Promise<void> {
  await rm(directory, { recursive: true, force: true, maxRetries: 3 }).catch((error: unknown) =>
    log.warn('Failed to remove a staged workbench package', { error: errorMessage(error) }),
  );
}

/** Renames a directory, and tries again while another program holds it. */
export async function renameDirWithRetry(
  from: string,
  to: string,
  deps: Pick<SwapDeps, 'assertOwner' | 'log' | 'rename' | 'renameDelaysMs'>,
  step: string,
  checkOwner = true,
): Promise<void> {
  const delays = deps.renameDelaysMs ?? renameDelaysMs;
  for (let attempt = 1; ; attempt += 1) {
    if (checkOwner) deps.assertOwner?.();
    try {
      return await (deps.rename ?? rename)(from, to);
    } catch (error) {
      const delayMs = delays[attempt - 1];
      if (delayMs === undefined || !busyCodes.has(errorCode(error) ?? '')) throw error;
      const fields = { step, from, to, attempt, error: errorMessage(error) };
      deps.log.warn('Vadavor directory rename busy, retrying', fields);
      await delay(delayMs);
    }
  }
}

/** Copies what the runtime of the old version has stored, unless the new version brings such a file. */
export async function carryOverRuntimeFiles(
  oldDir: string,
  newDir: string,
  { log }: Pick<SwapDeps, 'log'>,
): Promise<void> {
  for (const file of RUNTIME_STATE_FILES) {
    try {
      await copyFile(path.join(oldDir, file), path.join(newDir, file), constants.COPYFILE_EXCL);
    } catch (error) {
      if (errorCode(error) === 'ENOENT' || errorCode(error) === 'EEXIST') continue;
      log.warn('Failed to carry over pazlkit runtime state file', { file, targetDir: newDir });
    }
  }
}

/** Never rejects: the caller reports why the activation failed. */
async function rollbackSwapAfterActivationFailure(
  { target, previous, next, directory }: StagedPackage,
  isUpdate: boolean,
  deps: SwapDeps,
): Promise<void> {
  const vadavorId = path.basename(target);
  try {
    // The previous version comes back even if the user has signed out meanwhile.
    await renameDirWithRetry(target, next, deps, 'roll-back', false);
    if (isUpdate) await renameDirWithRetry(previous, target, deps, 'restore', false);
  } catch (error) {
    const message = 'Failed to roll back pazlkit package after activation failure';
    deps.log.error(message, { vadavorId, error: errorMessage(error) });
    return;
  }
  try {
    await rm(directory, { recursive: true, force: true, maxRetries: 3 });
    deps.assertOwner?.();
    await deps.refresh();
  } catch (error) {
    const message = 'Failed to re-register previous pazlkit package after rollback';
    deps.log.error(message, { vadavorId, error: errorMessage(error) });
  }
}

/** Removes an installed package. Of a link to a folder, only the link. */
export async function removeInstalledVadavorDir(
  directory: string,
  log: Pick<CategoryLogger, 'info'>,
): Promise<void> {
  const stats = await lstat(directory).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  });
  if (stats?.isSymbolicLink()) {
    await unlink(directory);
    log.info('Removed symlinked pazlkit (link only)', { directory });
  } else if (stats) {
    await rm(directory, { recursive: true, force: true, maxRetries: 3 });
    log.info('Removed installed pazlkit directory', { directory });
  }
}

/** Returns the directory of the package in an unpacked archive, which may wrap it in one folder. */
export async function resolvePackageDir(
  extractDir: string,
  log: Pick<CategoryLogger, 'info'>,
): Promise<string> {
  if (await pathExists(path.join(extractDir, MANIFEST_FILE))) return extractDir;
  const entries = await readdir(extractDir, { withFileTypes: true }).catch(() => []);
  const [only] = entries;
  if (entries.length !== 1 || !only?.isDirectory()) return extractDir;
  const inner = path.join(extractDir, only.name);
  if (!(await pathExists(path.join(inner, MANIFEST_FILE)))) return extractDir;
  log.info('Unwrapped single top-level directory in pazlkit package', { name: only.name });
  return inner;
}
