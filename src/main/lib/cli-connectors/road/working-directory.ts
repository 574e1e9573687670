import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { CodedError, errorCode } from '#shared/errors.ts';

/**
 * Returns the real path of the directory in which a tool is to run. Throws `CLI_CWD_INVALID` if there is none, and
 * `CLI_CWD_OUTSIDE_WORKSPACE` if it lies in none of the roots.
 */
export async function resolveCwd(cwd: string, roots?: readonly string[]): Promise<string> {
  const directory = path.isAbsolute(cwd) ? await findDirectory(cwd) : undefined;
  if (directory === undefined) {
    throw new CodedError('CLI_CWD_INVALID', { message: `The directory ${cwd} does not exist.` });
  }
  if (!roots) return directory;
  const realRoots = await Promise.all(roots.map(findDirectory));
  if (realRoots.some((root) => root !== undefined && isPathInside(root, directory))) {
    return directory;
  }
  throw new CodedError('CLI_CWD_OUTSIDE_WORKSPACE', {
    message: `This command runs outside the sandbox, where it cannot start in ${cwd}. Change to the task's folder first.`,
  });
}

async function findDirectory(file: string): Promise<string | undefined> {
  try {
    const directory = await realpath(file);
    return (await stat(directory)).isDirectory() ? directory : undefined;
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) return undefined;
    throw error;
  }
}
