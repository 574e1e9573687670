import { stat } from 'node:fs/promises';
import path from 'node:path';
import { MAX_PROJECT_ROOT_PATHS, type ProjectFolder } from '#shared/sidebar/project-records.ts';
import { getGitBranch, getGitRemoteInfo } from './git-remote.ts';
import { LocalProjectError } from './local-project-error.ts';

/** Returns a project's folders as they are stored: absolute and without duplicates. They need not exist. */
export function normalizeRootPaths(paths: readonly string[]): string[] {
  const given = paths.map((folder) => folder.trim()).filter((folder) => folder !== '');
  if (given.some((folder) => !path.isAbsolute(folder) || folder.includes('\0'))) {
    throw new LocalProjectError('ROOT_PATH_INVALID', 'Project root path must be absolute');
  }
  const folders = [...new Set(given.map((folder) => path.resolve(folder)))];
  if (folders.length > MAX_PROJECT_ROOT_PATHS) {
    const message = `Project supports at most ${MAX_PROJECT_ROOT_PATHS} root paths`;
    throw new LocalProjectError('ROOT_PATH_LIMIT_EXCEEDED', message);
  }
  return folders;
}

/** Reads the state of the folders from the disk and from Git. This can take seconds, so keep it out of lists. */
export function readProjectFolders(rootPaths: readonly string[]): Promise<ProjectFolder[]> {
  return Promise.all(
    rootPaths.map(async (folder) => {
      const [stats, branch, remote] = await Promise.all([
        stat(folder).catch(() => undefined),
        getGitBranch(folder),
        getGitRemoteInfo(folder),
      ]);
      return { path: folder, isMissing: !stats?.isDirectory(), branch, ...remote };
    }),
  );
}
