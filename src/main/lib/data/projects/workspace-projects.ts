import { mkdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { eq, sql } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase } from '../db/database.ts';
import { identityTransaction } from '../ownership.ts';
import { getDefaultWorkspacePath } from '../paths/path-manager.ts';
import { workspaceUnavailable } from '../workspaces/prepare-directories.ts';
import { getGitRemoteInfo } from './git-remote.ts';
import { projects } from './schema.ts';

export type WorkspaceProject = typeof projects.$inferSelect;

/** Returns the workspace project of a directory, creating it if needed. An existing one keeps its name. */
export async function createOrTouchWorkspaceProject(workspace: {
  path: string;
  name?: string;
}): Promise<WorkspaceProject> {
  requireChatIdentityScope();
  if (!path.isAbsolute(workspace.path) || workspace.path.includes('\0')) {
    throw workspaceUnavailable('Workspace path must be absolute');
  }
  const root = await realpath(workspace.path);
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

/** Returns the workspace project for tasks that have no directory of their own. */
export async function getOrCreateDefaultWorkspaceProject(
  directory = getDefaultWorkspacePath(),
): Promise<WorkspaceProject> {
  requireChatIdentityScope();
  await mkdir(directory, { recursive: true });
  return touchProject(directory) ?? createProject({ path: directory, name: 'workspace' });
}

export function getWorkspaceProjectById(id: string): WorkspaceProject | undefined {
  requireChatIdentityScope();
  return getDatabase().select().from(projects).where(eq(projects.id, id)).get();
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
      // A concurrent call may have created it in the meantime.
      .onConflictDoUpdate({ target: projects.path, set: { updatedAt: sql`excluded.updated_at` } })
      .returning()
      .get(),
  );
}
