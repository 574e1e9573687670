import { and, eq, sql } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import {
  fromSidebarAutomationGroupTaskId,
  fromSidebarCronGroupTaskId,
  toSidebarAutomationGroupTaskId,
  toSidebarCronGroupTaskId,
} from '#shared/sidebar/group-ids.ts';
import { isImDescendantChat } from '../chats/chat-origins.ts';
import { notifyConversationChanged } from '../chats/conversation-changes.ts';
import { chats } from '../chats/schema.ts';
import { getDatabase, prepared } from '../db/database.ts';
import { allMetadataWrite, runMetadataWrite } from '../db/metadata-write.ts';
import { chatIdentityCondition } from '../ownership.ts';
import { scheduledTasks } from '../scheduled-tasks/schema.ts';
import { notifySidebarChanged } from '../sidebar/sidebar-changes.ts';
import { readActiveTasks } from '../sidebar/sidebar-tasks.ts';
import { listChatIdsOfRow } from '../sidebar/task-groups.ts';
import { LocalProjectError } from './local-project-error.ts';

/** What is moved as one: a task, or the runs that stand in one row of the sidebar. */
export interface MovableRow {
  /** By which the layout names it. */
  id: string;
  localProjectId: string | null;
  chatIds: string[];
  /** A group has another id in each project. */
  idIn: (localProjectId: string | null) => string;
}

/** For the id of a task or of a group. A task that stands in a group is moved with it. */
export function inspectMovableTaskProjectMembership(id: string): MovableRow {
  const cron = fromSidebarCronGroupTaskId(id);
  if (cron) {
    return toGroupRow(id, cron, (target) => toSidebarCronGroupTaskId(cron.cronTaskId, target));
  }
  const rule = fromSidebarAutomationGroupTaskId(id);
  if (rule) {
    return toGroupRow(id, rule, (target) => toSidebarAutomationGroupTaskId(rule.ruleId, target));
  }
  const [task] = readActiveTasks([id]);
  if (task?.group) return inspectMovableTaskProjectMembership(task.group.id);
  // What comes from a messaging channel stays with it.
  if (task && !isImDescendantChat(id)) {
    return { id, localProjectId: task.localProjectId, chatIds: [id], idIn: () => id };
  }
  const isThere = and(
    eq(chats.id, id),
    eq(chats.sessionNamespace, AppProfile.sessionNamespace),
    chatIdentityCondition(),
  );
  const hidden = getDatabase().select({ id: chats.id }).from(chats).where(isThere).get();
  throw new LocalProjectError(hidden ? 'CHAT_NOT_MOVABLE' : 'CHAT_NOT_FOUND');
}

function toGroupRow(
  id: string,
  { localProjectId }: { localProjectId: string | null },
  idIn: MovableRow['idIn'],
): MovableRow {
  const chatIds = listChatIdsOfRow(id);
  if (chatIds.length === 0) throw new LocalProjectError('CHAT_NOT_FOUND');
  return { id, localProjectId, chatIds, idIn };
}

/** Coming into a project makes a task newer than it was; leaving one does not. */
export function updateChatProjectMembership(
  chatIds: readonly string[],
  localProjectId: string | null,
): void {
  const updatedAt = sql`max(${chats.updatedAt} + 1, unixepoch())`;
  const changes = { localProjectId, ...(localProjectId && { updatedAt }) };
  const areThey = sql`${chats.id} IN (SELECT value FROM json_each(${JSON.stringify(chatIds)}))`;
  runMetadataWrite('chats', getDatabase().update(chats).set(changes).where(areThey));
  for (const chatId of chatIds) notifyConversationChanged({ chatId, type: 'updated' });
  notifySidebarChanged('projects');
}

/** Also those in the archive and in the trash. */
export function detachAllChatProjectMemberships(localProjectId: string): void {
  const isMember = and(eq(chats.localProjectId, localProjectId), chatIdentityCondition());
  const update = getDatabase().update(chats).set({ localProjectId: null }).where(isMember);
  for (const { id: chatId } of allMetadataWrite('chats', update.returning())) {
    notifyConversationChanged({ chatId, type: 'updated' });
  }
}

/** They go on outside of any project. */
export function detachScheduledTasksFromLocalProject(localProjectId: string): void {
  const { identityKey } = requireChatIdentityScope();
  const { localProjectId: projectOf, identityKey: owner, taskRevision } = scheduledTasks;
  const update = getDatabase()
    .update(scheduledTasks)
    .set({ localProjectId: null, taskRevision: sql`${taskRevision} + 1` })
    .where(and(eq(projectOf, localProjectId), eq(owner, identityKey)));
  runMetadataWrite('scheduledTasks', update);
}

export function listActiveTaskIds(localProjectId: string): string[] {
  return prepared<{ id: string }>(
    `SELECT id FROM chats
     WHERE local_project_id = $localProjectId AND archived_at IS NULL AND deleted_at IS NULL`,
  )
    .all({ localProjectId })
    .map(({ id }) => id);
}
