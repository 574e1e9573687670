import { and, desc, eq, inArray, isNull, sql, type SQL } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { NewProject, ProjectEdit } from '#shared/sidebar/project-records.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';
import { archiveChatsBatch } from '../chats/archive-chats.ts';
import { getDatabase, prepared } from '../db/database.ts';
import { getMetadataWrite, runMetadataWrite } from '../db/metadata-write.ts';
import { identityTransaction } from '../ownership.ts';
import { notifySidebarChanged } from '../sidebar/sidebar-changes.ts';
import {
  placeCreatedProjectInSidebar,
  removeProjectFromSidebar,
} from '../sidebar/layout-upkeep.ts';
import { LocalProjectError } from './local-project-error.ts';
import { normalizeRootPaths } from './project-folders.ts';
import { localProjects } from './schema.ts';
import {
  detachAllChatProjectMemberships,
  detachScheduledTasksFromLocalProject,
  listActiveTaskIds,
} from './task-memberships.ts';

/** Those of the person in the active app mode, the newest first. */
export function listLocalProjects(ids?: readonly string[]): SidebarProject[] {
  const { id, name, icon, iconColor, rootPaths, createdAt, updatedAt } = localProjects;
  const latestRound = sql`(SELECT last_round_started_at FROM chats WHERE local_project_id = ${id}
    AND archived_at IS NULL AND deleted_at IS NULL ORDER BY last_round_started_at DESC LIMIT 1)`;
  const activityAt = sql<Date>`coalesce(${latestRound}, ${updatedAt})`.mapWith(updatedAt);
  return getDatabase()
    .select({ id, name, icon, iconColor, rootPaths, createdAt, updatedAt, activityAt })
    .from(localProjects)
    .where(and(isVisible(), ids && inArray(id, [...ids])))
    .orderBy(desc(createdAt), desc(id))
    .all()
    .map((project) => ({ ...project, rootPaths: JSON.parse(project.rootPaths) as string[] }));
}

export function getLocalProject(id: string): SidebarProject | undefined {
  return listLocalProjects([id])[0];
}

export function requireLocalProject(id: string): SidebarProject {
  const project = getLocalProject(id);
  if (!project) throw new LocalProjectError('PROJECT_NOT_FOUND');
  return project;
}

/** What a new task takes over from its project. Slow work may follow before the task is stored. */
export type LocalProjectSnapshot = Pick<SidebarProject, 'id' | 'rootPaths' | 'updatedAt'>;

export function getLocalProjectCreationSnapshot(projectId: string): LocalProjectSnapshot {
  const { id, rootPaths, updatedAt } = requireLocalProject(projectId);
  return { id, rootPaths, updatedAt };
}

/** Within the transaction that stores the task. */
export function assertLocalProjectCreationSnapshot(snapshot: LocalProjectSnapshot): void {
  const current = getLocalProject(snapshot.id);
  const isSame =
    current &&
    +current.updatedAt === +snapshot.updatedAt &&
    current.rootPaths.join('\0') === snapshot.rootPaths.join('\0');
  if (!isSame) throw new LocalProjectError('PROJECT_CHANGED');
}

export function createLocalProject(project: NewProject): SidebarProject {
  const rootPaths = normalizeRootPaths(project.rootPaths);
  return identityTransaction(({ identityKey }) => {
    const owner = { identityKey, sessionNamespace: AppProfile.sessionNamespace };
    const row = { ...project, ...owner, rootPaths: JSON.stringify(rootPaths) };
    const insert = getDatabase().insert(localProjects).values(row).returning();
    const { id } = getMetadataWrite('localProjects', insert)!;
    placeCreatedProjectInSidebar(id);
    notifySidebarChanged('projects');
    return requireLocalProject(id);
  });
}

/** Fails with "PROJECT_CHANGED" when somebody else has changed it since it was read. */
export function updateLocalProject({
  id,
  expectedUpdatedAt,
  rootPaths,
  ...look
}: ProjectEdit): SidebarProject {
  const folders = JSON.stringify(normalizeRootPaths(rootPaths));
  return identityTransaction(() => {
    const { updatedAt } = requireLocalProject(id);
    if (+updatedAt !== +expectedUpdatedAt) throw new LocalProjectError('PROJECT_CHANGED');
    writeProject(id, { ...look, rootPaths: folders, updatedAt: laterThan(updatedAt) });
    return requireLocalProject(id);
  });
}

/** Its tasks stay, outside of any project. */
export function deleteLocalProject(id: string): void {
  identityTransaction(() => {
    const { updatedAt } = requireLocalProject(id);
    writeProject(id, { deletedAt: new Date(), updatedAt: laterThan(updatedAt) });
    detachAllChatProjectMemberships(id);
    detachScheduledTasksFromLocalProject(id);
    removeProjectFromSidebar(id);
  });
}

/** How many tasks `archiveLocalProjectChats` would put away, and how many the project has in all. */
export function getLocalProjectArchiveActionImpact(id: string): {
  activeTaskCount: number;
  totalAssignedCount: number;
} {
  requireLocalProject(id);
  return prepared<{ activeTaskCount: number; totalAssignedCount: number }>(
    `SELECT count(*) AS totalAssignedCount,
       count(*) FILTER (WHERE archived_at IS NULL AND deleted_at IS NULL) AS activeTaskCount
     FROM chats WHERE local_project_id = $id`,
  ).get({ id })!;
}

export function archiveLocalProjectChats(id: string): { archivedChatIds: string[] } {
  return identityTransaction(() => {
    requireLocalProject(id);
    const archivedChatIds = listActiveTaskIds(id);
    archiveChatsBatch(archivedChatIds);
    return { archivedChatIds };
  });
}

/** A task has come into it. */
export function updateLocalProjectEntryTime(id: string): void {
  writeProject(id, { updatedAt: laterThan(requireLocalProject(id).updatedAt) });
}

function writeProject(id: string, changes: Partial<typeof localProjects.$inferInsert>): void {
  const update = getDatabase().update(localProjects).set(changes).where(eq(localProjects.id, id));
  runMetadataWrite('localProjects', update);
  notifySidebarChanged('projects');
}

/** Times are stored in seconds, and no two states of a project may have the same. */
function laterThan(time: Date): Date {
  return new Date(Math.max(Date.now(), +time + 1000));
}

function isVisible(): SQL | undefined {
  const { identityKey, sessionNamespace, deletedAt } = localProjects;
  return and(
    eq(identityKey, requireChatIdentityScope().identityKey),
    eq(sessionNamespace, AppProfile.sessionNamespace),
    isNull(deletedAt),
  );
}
