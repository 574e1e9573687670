import { and, eq, not, type SQL, sql } from 'drizzle-orm';
import type { SQLiteUpdateSetSource } from 'drizzle-orm/sqlite-core';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  type ConversationChangeType,
  notifyManagedConversationChanged,
} from '../chats/core/conversation-changes.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';
import { chats } from '../chats/schema.ts';
import { getCurrentSessionNamespace } from '../chats/core/session-namespace.ts';
import { getDatabase } from '../db/database.ts';
import { allMetadataWrite, runMetadataWrite } from '../db/metadata-write.ts';
import { assertChatProjectIdentityAccess, chatIdentityCondition } from '../ownership.ts';
import { scheduledTasks } from '../scheduled-tasks/schema.ts';
import { notifySidebarChanged } from '../sidebar/sidebar-changes.ts';
import { activeTaskCondition, isInProject } from '../sidebar/task-conditions.ts';
import { listActiveCronGroupChatIds } from '../sidebar/task-groups.ts';
import { isAmong } from '../sync/presence.ts';
import { recordTaskProjectActivity } from './project-activity.ts';

// These writes run inside the caller's transaction.

type Chat = typeof chats.$inferSelect;

/** Moves a chat unless it is already in the project. With a time, the chat also becomes newer than it was. */
export function updateChatProjectMembership(move: {
  chatId: string;
  localProjectId: string | null;
  updatedAt?: Date;
}): void {
  const { chatId, localProjectId, updatedAt } = move;
  assertChatProjectIdentityAccess(localProjectId);
  const isElsewhere = and(eq(chats.id, chatId), not(sql`(${isInProject(localProjectId)})`));
  const [moved] = moveChats(isElsewhere, localProjectId, updatedAt);
  if (moved) recordTaskProjectActivity(moved);
}

/** Moves the runs of a scheduled task, or those in `chatIds`. Moves nothing if any of them is not a member. */
export function updateCronGroupProjectMembership(
  move: {
    taskId: string;
    sourceProjectId: string | null;
    targetProjectId: string | null;
    chatIds?: readonly string[];
    updatedAt?: Date;
  },
  memberChatIds = listActiveCronGroupChatIds(move.taskId, move.sourceProjectId),
): string[] {
  const { sourceProjectId, targetProjectId, chatIds = memberChatIds, updatedAt } = move;
  assertChatProjectIdentityAccess(targetProjectId);
  const members = new Set(memberChatIds);
  if (chatIds.some((chatId) => !members.has(chatId))) return [];
  const isMoving = and(isAmong(chats.id, chatIds), isInProject(sourceProjectId));
  const moved = moveChats(isMoving, targetProjectId, updatedAt);
  if (moved[0] && sourceProjectId !== targetProjectId) {
    recordTaskProjectActivity(moved[0], new Date(), true);
  }
  return moved.map(({ id }) => id);
}

/** Takes all chats out of the project, including archived and deleted ones, and returns them. */
export function detachAllChatProjectMemberships(projectId: string): Chat[] {
  return updateChats(isInProject(projectId), { localProjectId: null }, 'updated');
}

/** Archives the project's active tasks and returns their ids. */
export function archiveActiveProjectTasks(archive: {
  localProjectId: string;
  archivedAt: Date;
}): string[] {
  const { localProjectId, archivedAt } = archive;
  const isActive = activeTaskCondition(getCurrentSessionNamespace());
  const archived = updateChats(
    and(isInProject(localProjectId), isActive),
    { archivedAt },
    'archived',
  );
  return archived.map(({ id }) => id);
}

/** Takes the scheduled tasks out of the project. They go on in the folder that they have worked in. */
export function detachScheduledTasksFromLocalProject({
  id,
  rootPaths,
}: Pick<SidebarProject, 'id' | 'rootPaths'>): void {
  const { localProjectId, identityKey, taskRevision, payload } = scheduledTasks;
  const [folder] = rootPaths;
  const lacksFolder = sql`json_valid(${payload}) AND coalesce(${payload} ->> '$.cwd', '') = ''`;
  const withFolder = sql`iif(${lacksFolder}, json_set(${payload}, '$.cwd', ${folder}), ${payload})`;
  const isOwn = eq(identityKey, requireChatIdentityScope().identityKey);
  const update = getDatabase()
    .update(scheduledTasks)
    .set({
      localProjectId: null,
      projectId: null,
      ...(folder && { payload: withFolder }),
      taskRevision: sql`${taskRevision} + 1`,
    })
    .where(and(eq(localProjectId, id), isOwn));
  runMetadataWrite(getDatabase(), 'scheduledTasks', update);
}

function moveChats(condition: SQL | undefined, localProjectId: string | null, time?: Date): Chat[] {
  const updatedAt = time && sql`max(${chats.updatedAt} + 1, ${Math.floor(+time / 1000)})`;
  const moved = updateChats(condition, { localProjectId, updatedAt }, 'updated');
  // The activity time of the source project depends on its remaining tasks.
  if (moved.length > 0) notifySidebarChanged('projects');
  return moved;
}

function updateChats(
  condition: SQL | undefined,
  changes: SQLiteUpdateSetSource<typeof chats>,
  changeType: ConversationChangeType,
): Chat[] {
  const update = getDatabase()
    .update(chats)
    .set(changes)
    .where(and(chatIdentityCondition(), condition));
  const changed = allMetadataWrite(getDatabase(), 'chats', update.returning());
  for (const { id } of changed) notifyManagedConversationChanged(id, changeType);
  return changed;
}
