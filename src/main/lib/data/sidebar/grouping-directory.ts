import path from 'node:path';

interface GroupingRequest {
  localProjectId?: string | null;
  worktreePath: string | null;
  localProjectRootPaths: ReadonlyMap<string, readonly string[]>;
  workspace?: { path: string } | null;
}

/** Returns the folder under which a project's task is grouped, or null if it works in a private or default one. */
export function resolveSidebarGroupingDirectory(
  { localProjectId, worktreePath, localProjectRootPaths, workspace }: GroupingRequest,
  defaultWorkspace: string,
): string | null {
  if (!localProjectId || !worktreePath?.trim()) return null;
  const directory = path.resolve(worktreePath);
  const isSame = (other?: string) => Boolean(other && path.relative(other, directory) === '');
  if (localProjectRootPaths.get(localProjectId)?.some(isSame)) return directory;
  return isSame(workspace?.path) && !isSame(defaultWorkspace) ? directory : null;
}
