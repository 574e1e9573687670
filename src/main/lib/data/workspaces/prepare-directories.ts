import { constants, lstatSync, mkdirSync, realpathSync } from 'node:fs';
import { access, mkdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { CodedError, errorCode } from '#shared/errors.ts';

/** The directories that may contain a task's files. */
interface WorkspaceFileRoots {
  worktreePath: string;
  outputDirectory?: string;
  additionalDirectories: string[];
  /** All of the above, without duplicates. */
  allowedRoots: string[];
}

export function normalizeWorkspaceFileRoots(given: {
  worktreePath: string;
  outputDirectory?: string | null;
  additionalDirectories?: readonly string[];
}): WorkspaceFileRoots {
  const worktreePath = normalizeDirectory(given.worktreePath, 'worktreePath');
  const outputs = given.outputDirectory
    ? [normalizeDirectory(given.outputDirectory, 'outputDirectory')]
    : [];
  const additionalDirectories = (given.additionalDirectories ?? []).map((directory, index) =>
    normalizeDirectory(directory, `additionalDirectories[${index}]`),
  );
  const allowedRoots = [...new Set([worktreePath, ...outputs, ...additionalDirectories])];
  return { worktreePath, outputDirectory: outputs[0], additionalDirectories, allowedRoots };
}

/**
 * Checks that a task can work in the directory, and creates its output directory. Throws `WORKSPACE_UNAVAILABLE`
 * otherwise.
 */
export async function prepareWorkspaceDirectories(
  worktreePath: string,
  outputDirectory = worktreePath,
): Promise<{ worktreePath: string; outputDirectory: string }> {
  const directories = {
    worktreePath: normalizeDirectory(worktreePath, 'worktreePath'),
    outputDirectory: normalizeDirectory(outputDirectory, 'outputDirectory'),
  };
  try {
    await assertUsable(directories.worktreePath, 'Workspace is not a directory');
    await mkdir(directories.outputDirectory, { recursive: true });
    await assertUsable(directories.outputDirectory, 'Output is not a directory');
  } catch (cause) {
    throw workspaceUnavailable(
      cause instanceof Error ? cause.message : 'Workspace is unavailable',
      cause,
    );
  }
  return directories;
}

/** Creates the outputs folder of an imported task. It is synchronous so that it can run inside a transaction. */
export function prepareImportedOutputs(taskDirectory: string): string {
  if (!path.isAbsolute(taskDirectory)) {
    throw workspaceUnavailable('Imported task directory must be absolute');
  }
  if (!isRealDirectory(taskDirectory))
    throw workspaceUnavailable('Imported task directory is unavailable');
  const outputs = path.join(taskDirectory, 'outputs');
  try {
    mkdirSync(outputs);
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
  }
  const isOwn =
    isRealDirectory(outputs) &&
    realpathSync(outputs) === path.join(realpathSync(taskDirectory), 'outputs');
  if (!isOwn) throw workspaceUnavailable('Imported task output directory is unavailable');
  return outputs;
}

export function normalizeDirectory(directory: string, field = 'path'): string {
  if (!path.isAbsolute(directory) || directory.includes('\0')) {
    throw workspaceUnavailable(`${field} must be an absolute path`);
  }
  return path.resolve(directory);
}

/** Returns false for a symbolic link and for a path that cannot be read. */
function isRealDirectory(directory: string): boolean {
  try {
    return lstatSync(directory).isDirectory();
  } catch {
    return false;
  }
}

async function assertUsable(directory: string, otherwise: string): Promise<void> {
  if (!(await stat(directory)).isDirectory()) throw new Error(otherwise);
  await access(directory, constants.R_OK | constants.W_OK);
}

export function workspaceUnavailable(reason: string, cause?: unknown): CodedError {
  return new CodedError('WORKSPACE_UNAVAILABLE', { details: { kind: 'workspace', reason }, cause });
}
