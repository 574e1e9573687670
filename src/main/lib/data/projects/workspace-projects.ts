import { mkdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { eq, sql } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { CodedError } from '#shared/errors.ts';
import { getDatabase, prepared } from '../db/database.ts';
import { identityTransaction } from '../ownership.ts';
import { getDefaultWorkspacePath } from '../paths/path-manager.ts';
import { unavailable } from '../workspaces/prepare-directories.ts';
import { getGitRemoteInfo, type GitRemoteInfo } from './git-remote.ts';
import { projects } from './schema.ts';

export type WorkspaceProject = typeof projects.$inferSelect;

/** The record of a directory in which tasks work. One that is known keeps its name. */
export async function createOrTouchWorkspaceProject(workspace: {
  path: string;
  name?: string;
}): Promise<WorkspaceProject> {
  requireChatIdentityScope();
  if (!path.isAbsolute(workspace.path) || workspace.path.includes('\0')) {
    throw unavailable('Workspace path must be absolute');
  }
  const root = await realpath(workspace.path);
  const name = workspace.name || path.basename(root);
  return touchProject(root) ?? createProject(root, name, await getGitRemoteInfo(root));
}

/** That of the directory for everything that has no other. */
export async function getOrCreateDefaultWorkspaceProject(
  directory = getDefaultWorkspacePath(),
): Promise<WorkspaceProject> {
  requireChatIdentityScope();
  await mkdir(directory, { recursive: true });
  return touchProject(directory) ?? createProject(directory, 'workspace');
}

/** False when there is none. Fails with "WORKSPACE_IN_USE" while a task or an automation works there. */
export function deleteWorkspaceProject(projectId: string): boolean {
  return identityTransaction(() => {
    const user = prepared(
      `SELECT 1 FROM chats WHERE project_id = $projectId
       UNION ALL SELECT 1 FROM scheduled_tasks WHERE project_id = $projectId LIMIT 1`,
    ).get({ projectId });
    if (user) throw new CodedError('WORKSPACE_IN_USE');
    return getDatabase().delete(projects).where(eq(projects.id, projectId)).run().changes > 0;
  });
}

function touchProject(directory: string): WorkspaceProject | undefined {
  return identityTransaction(() =>
    getDatabase()
      .update(projects)
      .set({ updatedAt: new Date() })
      .where(eq(projects.path, directory))
      .returning()
      .get(),
  );
}

function createProject(
  directory: string,
  name: string,
  { remoteUrl, provider, owner, repo }: Partial<GitRemoteInfo> = {},
): WorkspaceProject {
  const git = { gitRemoteUrl: remoteUrl, gitProvider: provider, gitOwner: owner, gitRepo: repo };
  return identityTransaction(() =>
    getDatabase()
      .insert(projects)
      .values({ path: directory, name, ...git })
      // Somebody else may have been faster.
      .onConflictDoUpdate({ target: projects.path, set: { updatedAt: sql`excluded.updated_at` } })
      .returning()
      .get(),
  );
}
