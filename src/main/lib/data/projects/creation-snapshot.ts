import { isDeepStrictEqual } from 'node:util';
import { and, eq, ne } from 'drizzle-orm';
import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';
import { getCurrentSessionNamespace } from '../chats/core/session-namespace.ts';
import { getDatabase } from '../db/database.ts';
import { LocalProjectError, projectNotFound } from './local-project-error.ts';
import { getLocalProject } from './project-records.ts';
import { localProjects } from './schema.ts';

/** What a new task takes from its project. */
export interface LocalProjectSnapshot extends Pick<
  SidebarProject,
  'id' | 'rootPaths' | 'updatedAt'
> {
  sessionNamespace: string;
}

const log = createCategoryLogger('LocalProjects');

/** Takes a snapshot before the slow part of creating a task. Throws `PROJECT_NOT_FOUND`. */
export function getLocalProjectCreationSnapshot(
  projectId: string,
  expectedScope: LocalIdentityScope | null = null,
  sessionNamespace = getCurrentSessionNamespace(),
): LocalProjectSnapshot {
  const snapshot = readSnapshot(projectId, expectedScope, sessionNamespace);
  if (snapshot) return snapshot;
  logNamespaceMismatch(projectId, sessionNamespace);
  throw projectNotFound();
}

/** Throws `PROJECT_CHANGED` if the project was edited or deleted. Call it in the transaction that stores the task. */
export function assertLocalProjectCreationSnapshot(
  snapshot: LocalProjectSnapshot,
  expectedScope: LocalIdentityScope | null = null,
): void {
  const current = readSnapshot(snapshot.id, expectedScope, snapshot.sessionNamespace);
  if (isDeepStrictEqual(current, snapshot)) return;
  throw new LocalProjectError('PROJECT_CHANGED', 'Project changed before task creation');
}

function readSnapshot(
  id: string,
  scope: LocalIdentityScope | null,
  sessionNamespace: string,
): LocalProjectSnapshot | undefined {
  const project = runWithChatIdentityScope(scope ?? requireChatIdentityScope(), () =>
    getLocalProject(id, sessionNamespace),
  );
  if (!project) return undefined;
  return { id, rootPaths: project.rootPaths, updatedAt: project.updatedAt, sessionNamespace };
}

function logNamespaceMismatch(projectId: string, expectedNamespace: string): void {
  const { id, sessionNamespace: actualNamespace } = localProjects;
  const project = getDatabase()
    .select({ actualNamespace })
    .from(localProjects)
    .where(and(eq(id, projectId), ne(actualNamespace, expectedNamespace)))
    .get();
  if (!project) return;
  log.warn('Local project namespace mismatch', { projectId, expectedNamespace, ...project });
}
