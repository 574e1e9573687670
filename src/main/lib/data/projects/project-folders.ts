import { stat } from 'node:fs/promises';
import path from 'node:path';
import { MAX_PROJECT_ROOT_PATHS, type ProjectFolder } from '#shared/sidebar/project-records.ts';
import { getGitBranch, getGitRemoteInfo } from './git-remote.ts';
import { LocalProjectError } from './local-project-error.ts';

/** The folders of a project as they are stored, each once. They need not exist. */
export function normalizeRootPaths(paths: readonly string[]): string[] {
  const given = paths.map((folder) => folder.trim()).filter((folder) => folder !== '');
  if (given.some((folder) => !path.isAbsolute(folder) || folder.includes('\0'))) {
    throw new LocalProjectError('ROOT_PATH_INVALID');
  }
  const folders = [...new Set(given.map((folder) => path.resolve(folder)))];
  if (folders.length > MAX_PROJECT_ROOT_PATHS) {
    throw new LocalProjectError('ROOT_PATH_LIMIT_EXCEEDED');
  }
  return folders;
}

/** This asks the disk and git, which may take seconds: nothing for a list. */
export function readProjectFolders(rootPaths: readonly string[]): Promise<ProjectFolder[]> {
  return Promise.all(
    rootPaths.map(async (folder) => {
      const [facts, branch, remote] = await Promise.all([
        stat(folder).catch(() => undefined),
        getGitBranch(folder),
        getGitRemoteInfo(folder),
      ]);
      return { path: folder, isMissing: !facts?.isDirectory(), branch, ...remote };
    }),
  );
}
