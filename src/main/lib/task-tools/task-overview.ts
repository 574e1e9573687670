import { and, count, desc, eq, isNull, sql } from 'drizzle-orm';
import { statusFields } from '#main/lib/data/chats/core/chat-fields.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { projects } from '#main/lib/data/projects/schema.ts';
import type { TaskStatus } from '#shared/messages/message.ts';
import type { TaskCaller } from './task-caller.ts';

export interface TaskFilter {
  sourceChatId?: string;
  status?: TaskStatus;
  chatType?: string;
  includeArchived: boolean;
  limit: number;
  offset: number;
}

/** Reads the tasks of the caller's identity and app mode, the latest first, and counts all that match. */
export function readTaskOverview(
  caller: Pick<TaskCaller, 'scope' | 'sessionNamespace' | 'assertCurrent'>,
  filter: TaskFilter,
) {
  caller.assertCurrent();
  const { sourceChatId, chatType, status, includeArchived, limit, offset } = filter;
  const taskStatus = statusFields.taskStatus.sql();
  const condition = and(
    eq(chats.identityKey, caller.scope.identityKey),
    eq(chats.sessionNamespace, caller.sessionNamespace),
    isNull(chats.deletedAt),
    includeArchived ? undefined : isNull(chats.archivedAt),
    sourceChatId === undefined ? undefined : eq(chats.sourceChatId, sourceChatId),
    chatType === undefined ? undefined : sql`${chats.chatType} = ${chatType}`,
    status === undefined ? undefined : sql`${taskStatus} = ${status}`,
  );
  const database = getDatabase();
  const rows = database
    .select({
      chatId: chats.id,
      title: chats.name,
      createdAt: chats.createdAt,
      updatedAt: chats.updatedAt,
      status: sql<TaskStatus | null>`${taskStatus}`,
      messageCount: sql<number>`(SELECT count(*) FROM sub_chats JOIN messages
        ON messages.sub_chat_id = sub_chats.id WHERE sub_chats.chat_id = ${chats.id})`,
      chatType: chats.chatType,
      sourceChatId: chats.sourceChatId,
      archivedAt: chats.archivedAt,
      projectPath: projects.path,
      worktreePath: chats.worktreePath,
      subChatId: sql<string | null>`(SELECT id FROM sub_chats
        WHERE sub_chats.chat_id = ${chats.id} ORDER BY updated_at DESC, id DESC LIMIT 1)`,
    })
    .from(chats)
    .leftJoin(projects, eq(projects.id, chats.projectId))
    .where(condition)
    .orderBy(desc(chats.lastRoundStartedAt), desc(chats.id))
    .limit(limit)
    .offset(offset)
    .all();
  const tasks = rows.map(({ archivedAt, ...task }) => ({ ...task, archived: archivedAt !== null }));
  const counted = database.select({ total: count() }).from(chats).where(condition).get();
  return { total: counted?.total ?? 0, tasks };
}
