import { mkdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { eq, sql } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { CodedError } from '#shared/errors.ts';
import { getDatabase, prepared } from '../db/database.ts';
import { identityTransaction } from '../ownership.ts';
import { getDefaultWorkspacePath } from '../paths/path-manager.ts';
import { normalizeDirectory } from '../workspaces/prepare-directories.ts';
import { getGitRemoteInfo } from './git-remote.ts';
import { projects } from './schema.ts';

export type WorkspaceProject = typeof projects.$inferSelect;

/** The record of a directory in which tasks work. One that is known keeps its name. */
export async function createOrTouchWorkspaceProject(workspace: {
  path: string;
  name?: string;
}): Promise<WorkspaceProject> {
  requireChatIdentityScope();
  const root = await realpath(normalizeDirectory(workspace.path));
  const known = touchProject(root);
  if (known) return known;
  const { remoteUrl, provider, owner, repo } = await getGitRemoteInfo(root);
  return createProject({
    path: root,
    name: workspace.name || path.basename(root) || root,
    gitRemoteUrl: remoteUrl,
    gitProvider: provider,
    gitOwner: owner,
    gitRepo: repo,
  });
}

/** That of the directory for everything that has no other. */
export async function getOrCreateDefaultWorkspaceProject(
  directory = getDefaultWorkspacePath(),
): Promise<WorkspaceProject> {
  requireChatIdentityScope();
  await mkdir(directory, { recursive: true });
  return touchProject(directory) ?? createProject({ path: directory, name: 'workspace' });
}

/** Undefined when there is none. */
export function getWorkspaceProjectById(id: string): WorkspaceProject | undefined {
  requireChatIdentityScope();
  return getDatabase().select().from(projects).where(eq(projects.id, id)).get();
}

/** False when there is none. Fails with "WORKSPACE_IN_USE" while a task works there, whoever it belongs to. */
export function deleteWorkspaceProject(projectId: string): boolean {
  return identityTransaction(() => {
    const user = prepared(
      `SELECT 1 FROM chats WHERE project_id = $projectId
       UNION ALL SELECT 1 FROM scheduled_tasks WHERE project_id = $projectId AND deleted_at IS NULL LIMIT 1`,
    );
    if (user.get({ projectId })) throw new CodedError('WORKSPACE_IN_USE');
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

function createProject(project: typeof projects.$inferInsert): WorkspaceProject {
  return identityTransaction(() =>
    getDatabase()
      .insert(projects)
      .values(project)
      // Somebody else may have been faster.
      .onConflictDoUpdate({ target: projects.path, set: { updatedAt: sql`excluded.updated_at` } })
      .returning()
      .get(),
  );
}
