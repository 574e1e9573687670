import { constants } from 'node:fs';
import { access, mkdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { CodedError } from '#shared/errors.ts';

/**
 * Makes sure that a task can work in the directory before it is stored with the task. Fails with
 * "WORKSPACE_UNAVAILABLE" when it cannot.
 */
export async function prepareWorkspaceDirectories(
  worktreePath: string,
  outputDirectory = worktreePath,
): Promise<{ worktreePath: string; outputDirectory: string }> {
  const directories = {
    worktreePath: normalizeDirectory(worktreePath),
    outputDirectory: normalizeDirectory(outputDirectory),
  };
  try {
    await assertUsable(directories.worktreePath);
    await mkdir(directories.outputDirectory, { recursive: true });
    await assertUsable(directories.outputDirectory);
  } catch (cause) {
    throw new CodedError('WORKSPACE_UNAVAILABLE', { cause });
  }
  return directories;
}

export function normalizeDirectory(directory: string): string {
  if (!path.isAbsolute(directory)) throw new CodedError('WORKSPACE_UNAVAILABLE');
  return path.resolve(directory);
}

async function assertUsable(directory: string): Promise<void> {
  if (!(await stat(directory)).isDirectory()) throw new Error(`Not a directory: ${directory}`);
  await access(directory, constants.R_OK | constants.W_OK);
}
