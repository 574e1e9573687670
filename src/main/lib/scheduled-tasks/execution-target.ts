import { stat } from 'node:fs/promises';
import { getLocalProjectCreationSnapshot } from '#main/lib/data/projects/creation-snapshot.ts';
import {
  createOrTouchWorkspaceProject,
  getOrCreateDefaultWorkspaceProject,
  getWorkspaceProjectById,
} from '#main/lib/data/projects/workspace-projects.ts';
import { CodedError } from '#shared/errors.ts';
import type { TaskRow } from './task-repository.ts';

type Placement = Pick<TaskRow, 'localProjectId' | 'projectId'> & { cwd?: string };

/**
 * Returns the workspace project that a task's runs work in, and the real path of its folder unless each run gets a new one.
 * Throws if the project or the folder is gone: a run in an empty substitute would report on nothing.
 */
export async function resolveCronExecutionTarget(
  { localProjectId, projectId, cwd }: Placement,
  sessionNamespace: string,
): Promise<{ projectId: string; cwd?: string }> {
  const project =
    localProjectId && getLocalProjectCreationSnapshot(localProjectId, null, sessionNamespace);
  const folder = cwd || (project ? project.rootPaths[0] : undefined);
  if (folder) return useFolder(folder);
  const fallback = await getOrCreateDefaultWorkspaceProject();
  if (project || !projectId || projectId === fallback.id) return { projectId: fallback.id };
  const workspace = getWorkspaceProjectById(projectId);
  if (!workspace) throw new CodedError('CRON_PROJECT_NOT_FOUND', { message: 'Project not found' });
  return useFolder(workspace.path);
}

async function useFolder(path: string): Promise<{ projectId: string; cwd: string }> {
  const isFolder = await stat(path).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
  if (!isFolder) throw new CodedError('WORKSPACE_UNAVAILABLE');
  const project = await createOrTouchWorkspaceProject({ path });
  return { projectId: project.id, cwd: project.path };
}
