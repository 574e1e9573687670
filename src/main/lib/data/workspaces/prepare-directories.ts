import { constants } from 'node:fs';
import { access, lstat, mkdir, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { CodedError, errorCode } from '#shared/errors.ts';

/** Where the files of a task may lie. */
interface WorkspaceFileRoots {
  worktreePath: string;
  outputDirectory?: string;
  additionalDirectories: string[];
  /** All of them, each once. */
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
 * Makes sure that a task can work in the directory before it is stored with the task. Fails with
 * "WORKSPACE_UNAVAILABLE" when it cannot.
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
    throw unavailable(cause instanceof Error ? cause.message : 'Workspace is unavailable', cause);
  }
  return directories;
}

/** The folder for the results of a task that was brought in from another program. */
export async function prepareImportedOutputs(taskDirectory: string): Promise<string> {
  if (!path.isAbsolute(taskDirectory)) {
    throw unavailable('Imported task directory must be absolute');
  }
  const facts = await lstat(taskDirectory).catch(() => undefined);
  if (!facts?.isDirectory()) throw unavailable('Imported task directory is unavailable');
  const outputs = path.join(taskDirectory, 'outputs');
  await mkdir(outputs).catch((error: unknown) => {
    if (errorCode(error) !== 'EEXIST') throw error;
  });
  const isOwn =
    (await lstat(outputs)).isDirectory() &&
    (await realpath(outputs)) === path.join(await realpath(taskDirectory), 'outputs');
  if (!isOwn) throw unavailable('Imported task output directory is unavailable');
  return outputs;
}

export function normalizeDirectory(directory: string, field = 'path'): string {
  if (!path.isAbsolute(directory) || directory.includes('\0')) {
    throw unavailable(`${field} must be an absolute path`);
  }
  return path.resolve(directory);
}

async function assertUsable(directory: string, otherwise: string): Promise<void> {
  if (!(await stat(directory)).isDirectory()) throw new Error(otherwise);
  await access(directory, constants.R_OK | constants.W_OK);
}

function unavailable(reason: string, cause?: unknown): CodedError {
  return new CodedError('WORKSPACE_UNAVAILABLE', { details: { kind: 'workspace', reason }, cause });
}
