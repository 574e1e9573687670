import { posix } from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';

interface RequestPaths {
  cwd: string;
  additionalDirectories?: string[];
  activeSkillDirectories?: string[];
  managedSessionDirectories?: string[];
  artifactOutputDirectory?: string;
  dirPath?: string;
}

interface WorkspaceAlias {
  /** The path as the request named it. */
  path: string;
  target: string;
}

/** The macOS sandbox matches real paths, so those below a workspace that is reached through a link are rewritten. */
export function bindVzxSeatbeltWorkspacePaths(
  paths: RequestPaths,
  bindWorkspace: (cwd: string) => { path: string; alias?: WorkspaceAlias },
): { paths: RequestPaths; alias?: WorkspaceAlias } {
  const { path: workspace, alias } = bindWorkspace(paths.cwd);
  if (!alias) return { paths };
  const root = posix.resolve(paths.cwd);
  const rebind = (file: string): string =>
    isPathInside(root, file) ? posix.join(workspace, posix.relative(root, file)) : file;
  const { artifactOutputDirectory, dirPath } = paths;
  return {
    alias,
    paths: {
      cwd: workspace,
      additionalDirectories: paths.additionalDirectories?.map(rebind),
      activeSkillDirectories: paths.activeSkillDirectories?.map(rebind),
      managedSessionDirectories: paths.managedSessionDirectories?.map(rebind),
      artifactOutputDirectory: artifactOutputDirectory && rebind(artifactOutputDirectory),
      dirPath: dirPath && posix.isAbsolute(dirPath) ? rebind(dirPath) : dirPath,
    },
  };
}
