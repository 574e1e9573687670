import { and, asc, desc, eq, getTableColumns, gt, isNull, type SQL, sql } from 'drizzle-orm';
import type { SQLiteUpdateSetSource } from 'drizzle-orm/sqlite-core';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';
import { nativeChatCondition } from '../chats/core/chat-conditions.ts';
import { chats } from '../chats/schema.ts';
import { getCurrentSessionNamespace } from '../chats/core/session-namespace.ts';
import { getDatabase } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { notifySidebarChanged } from '../sidebar/sidebar-changes.ts';
import { projectNotFound } from './local-project-error.ts';
import { localProjects } from './schema.ts';

type LocalProjectRecord = typeof localProjects.$inferSelect & { activityAt: Date };

/**
 * Lists the current identity's projects, newest first, in one namespace or in all. Device sync passes a `page`
 * with its own owner condition, and gets the projects in the order of their ids.
 */
export function listVisibleLocalProjectRecords(
  sessionNamespace?: string,
  page?: { owner: SQL; after?: string; limit: number },
): LocalProjectRecord[] {
  const { id, createdAt } = localProjects;
  const isVisible = visibleCondition(sessionNamespace, page?.owner);
  if (!page) return selectRecords(isVisible).orderBy(desc(createdAt), desc(id)).all();
  const query = selectRecords(and(isVisible, gt(id, page.after ?? '')));
  return query.orderBy(asc(id)).limit(page.limit).all();
}

/** Returns a project of the current identity, or undefined if it is deleted or in another namespace. */
export function getLocalProject(
  id: string,
  sessionNamespace = getCurrentSessionNamespace(),
): SidebarProject | undefined {
  const record = selectRecords(
    and(eq(localProjects.id, id), visibleCondition(sessionNamespace)),
  ).get();
  return record && toSidebarProject(record);
}

export function requireLocalProject(id: string): SidebarProject {
  const project = getLocalProject(id);
  if (!project) throw projectNotFound();
  return project;
}

export function toSidebarProject(record: LocalProjectRecord): SidebarProject {
  const { id, name, icon, iconColor, createdAt, updatedAt, activityAt } = record;
  const rootPaths = JSON.parse(record.rootPaths) as string[];
  return { id, name, icon, iconColor, rootPaths, createdAt, updatedAt, activityAt };
}

/** Returns the updated record, or undefined if the project is gone or no longer at `expectedUpdatedAt`. */
export function updateLocalProjectRecord(
  edit: Omit<SidebarProject, 'createdAt' | 'activityAt'> & { expectedUpdatedAt: Date },
): LocalProjectRecord | undefined {
  const { id, name, icon, iconColor, updatedAt, expectedUpdatedAt } = edit;
  const changes = { name, icon, iconColor, updatedAt, rootPaths: JSON.stringify(edit.rootPaths) };
  if (!updateProject(id, changes, eq(localProjects.updatedAt, expectedUpdatedAt))) return undefined;
  return selectRecords(eq(localProjects.id, id)).get();
}

/** Records that a task entered the project. `updatedAt` advances by at least one second each time. */
export function updateLocalProjectEntryTime(entry: { id: string; updatedAt: Date }): void {
  const updatedAt = sql`max(${localProjects.updatedAt} + 1, ${toSeconds(entry.updatedAt)})`;
  const isInNamespace = eq(localProjects.sessionNamespace, getCurrentSessionNamespace());
  updateProject(entry.id, { updatedAt }, isInNamespace);
}

/**
 * Moves a project up in the "recency" order. It leaves `updatedAt` alone, because that would fail an edit or a
 * task creation that is in progress.
 */
export function recordLocalProjectActivity(id: string, time: Date): void {
  const isLater = sql`coalesce(${localProjects.lastActivityAt}, 0) < ${toSeconds(time)}`;
  updateProject(id, { lastActivityAt: time }, isLater);
}

/** Marks a project as deleted. Returns false if it already was. */
export function tombstoneLocalProjectRecord(tombstone: {
  id: string;
  deletedAt: Date;
  updatedAt: Date;
}): boolean {
  const { id, deletedAt, updatedAt } = tombstone;
  return updateProject(id, { deletedAt, updatedAt });
}

function updateProject(
  id: string,
  changes: SQLiteUpdateSetSource<typeof localProjects>,
  condition?: SQL,
): boolean {
  const update = getDatabase()
    .update(localProjects)
    .set(changes)
    .where(and(eq(localProjects.id, id), visibleCondition(), condition));
  const isChanged = runMetadataWrite(getDatabase(), 'localProjects', update).changes > 0;
  if (isChanged) notifySidebarChanged('projects');
  return isChanged;
}

function selectRecords(condition: SQL | undefined) {
  const lastTurn = sql`(SELECT last_round_started_at FROM chats
    WHERE local_project_id = local_projects.id AND archived_at IS NULL AND deleted_at IS NULL
      AND ${nativeChatCondition(chats.ext)}
    ORDER BY last_round_started_at DESC LIMIT 1)`;
  const activityAt = sql`max(coalesce(${lastTurn}, updated_at), coalesce(last_activity_at, 0))`;
  return getDatabase()
    .select({
      ...getTableColumns(localProjects),
      activityAt: activityAt.mapWith(localProjects.updatedAt),
    })
    .from(localProjects)
    .where(condition);
}

function visibleCondition(
  sessionNamespace?: string,
  owner = eq(localProjects.identityKey, requireChatIdentityScope().identityKey),
): SQL | undefined {
  return and(
    owner,
    sessionNamespace === undefined
      ? undefined
      : eq(localProjects.sessionNamespace, sessionNamespace),
    isNull(localProjects.deletedAt),
  );
}

function toSeconds(time: Date): number {
  return Math.floor(time.getTime() / 1000);
}
