import { constants } from 'node:fs';
import { access, mkdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { CodedError } from '#shared/errors.ts';

/** Makes sure that a task can work in the directory before it is stored with the task. */
export async function prepareWorkspaceDirectories(
  worktreePath: string,
  outputDirectory = worktreePath,
): Promise<{ worktreePath: string; outputDirectory: string }> {
  const directories = {
    worktreePath: normalizeDirectory(worktreePath, 'worktreePath'),
    outputDirectory: normalizeDirectory(outputDirectory, 'outputDirectory'),
  };
  await assertUsable(directories.worktreePath, 'Workspace is not a directory');
  await mkdir(directories.outputDirectory, { recursive: true });
  await assertUsable(directories.outputDirectory, 'Output is not a directory');
  return directories;
}

export function normalizeDirectory(directory: string, field: string): string {
  if (!path.isAbsolute(directory)) throw unavailable(`${field} must be an absolute path`);
  return path.resolve(directory);
}

async function assertUsable(directory: string, otherwise: string): Promise<void> {
  if (!(await stat(directory)).isDirectory()) throw unavailable(otherwise);
  await access(directory, constants.R_OK | constants.W_OK);
}

export function unavailable(reason: string): CodedError {
  return new CodedError('WORKSPACE_UNAVAILABLE', { details: { kind: 'workspace', reason } });
}
