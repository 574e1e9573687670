import { and, desc, eq, inArray, isNotNull, isNull, type SQL } from 'drizzle-orm';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { channelFields } from '#main/lib/data/chats/core/chat-fields.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getCurrentSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { scheduledTasks, taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import {
  activeTaskCondition,
  ordinaryTaskCondition,
} from '#main/lib/data/sidebar/task-conditions.ts';
import type { QuickPickTask } from '#shared/quick-pick.ts';

const recentQuickPickChatColumns = {
  id: chats.id,
  name: chats.name,
  chatType: chats.chatType,
  updatedAt: chats.updatedAt,
  ext: chats.ext,
};

type ChatRow = Pick<typeof chats.$inferSelect, keyof typeof recentQuickPickChatColumns>;

interface Sources {
  sessions: { getRunningTurn(subChatId: string): unknown };
  interactions: { snapshot(subChatId: string): readonly unknown[] };
}

const scheduledLimit = 1;
const channelLimit = 5;

/** Lists the newest scheduled run, the chats of messaging channels and then the recent tasks. */
export function getRecentQuickPickTasksWithStatus(
  limit: number,
  { sessions, interactions }: Sources,
): QuickPickTask[] {
  const scheduledIds = listRecentScheduledChatIds(scheduledLimit);
  const rows = [
    ...readInOrder(scheduledIds),
    ...listRecentChannelChats(channelLimit),
    ...listRecentConversationChats(Math.max(1, Math.floor(limit))),
  ];
  return rows.map(({ ext, ...chat }) => {
    const latestSubChatId = findLatestSubChatId(chat.id);
    const isRunning = latestSubChatId !== null && Boolean(sessions.getRunningTurn(latestSubChatId));
    const group = chat.chatType === 'im' ? 'channel' : 'recent';
    return {
      ...chat,
      latestSubChatId,
      isRunning,
      isWaiting: isRunning && interactions.snapshot(latestSubChatId).length > 0,
      channelPlatform: channelFields.channelPlatform.read({ ext }) ?? null,
      taskGroup: scheduledIds.includes(chat.id) ? 'scheduled' : group,
    };
  });
}

/** Returns the chats of the newest scheduled runs, newest first. */
export function listRecentScheduledChatIds(limit: number): string[] {
  const scope = getChatIdentityScope();
  const rows = getDatabase()
    .selectDistinct({ chatId: chats.id, runAt: taskRunLogs.runAt })
    .from(taskRunLogs)
    .innerJoin(chats, eq(chats.id, taskRunLogs.chatId))
    .innerJoin(scheduledTasks, eq(scheduledTasks.id, taskRunLogs.taskId))
    .where(
      and(
        isNotNull(taskRunLogs.chatId),
        activeTaskCondition(getCurrentSessionNamespace()),
        scope && eq(scheduledTasks.identityKey, scope.identityKey),
      ),
    )
    .orderBy(desc(taskRunLogs.runAt))
    // A chat may have had several runs.
    .limit(limit * 20)
    .all();
  return [...new Set(rows.map(({ chatId }) => chatId))].slice(0, limit);
}

/** Lists the chats of messaging channels. They belong to no identity, so there are none while one is active. */
export function listRecentChannelChats(limit: number): ChatRow[] {
  if (getChatIdentityScope()) return [];
  const isActive = and(
    eq(chats.sessionNamespace, getCurrentSessionNamespace()),
    isNull(chats.archivedAt),
    isNull(chats.deletedAt),
  );
  return listNewest(and(isActive, eq(chats.chatType, 'im')), limit);
}

/** Lists the user's own tasks, which the runs of a frequent schedule would otherwise crowd out. */
export function listRecentConversationChats(limit: number): ChatRow[] {
  return listNewest(ordinaryTaskCondition(getCurrentSessionNamespace()), limit);
}

function listNewest(condition: SQL | undefined, limit: number): ChatRow[] {
  const query = getDatabase().select(recentQuickPickChatColumns).from(chats).where(condition);
  return query.orderBy(desc(chats.updatedAt)).limit(limit).all();
}

function readInOrder(ids: readonly string[]): ChatRow[] {
  if (ids.length === 0) return [];
  const rows = listNewest(inArray(chats.id, [...ids]), ids.length);
  return rows.toSorted((a, b) => ids.indexOf(a.id) - ids.indexOf(b.id));
}

function findLatestSubChatId(chatId: string): string | null {
  const query = getDatabase().select({ id: subChats.id }).from(subChats);
  const latest = query.where(eq(subChats.chatId, chatId)).orderBy(desc(subChats.updatedAt));
  return latest.limit(1).get()?.id ?? null;
}
