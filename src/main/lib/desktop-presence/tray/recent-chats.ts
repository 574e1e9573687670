import { and, desc, eq, isNull, or, sql } from 'drizzle-orm';
import {
  assertLocalIdentityScope,
  requireChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { nativeChatCondition } from '#main/lib/data/chats/core/chat-conditions.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase, prepared } from '#main/lib/data/db/database.ts';
import { notCronExecutionChatPredicate } from '#main/lib/data/scheduled-tasks/run-conditions.ts';
import { isAmong } from '#main/lib/data/sync/presence.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { listRecentScheduledChatIds } from '../quick-pick/recent-tasks.ts';

export interface DesktopRecentChat {
  id: string;
  /** Null until a title has been generated. */
  name: string | null;
  projectId: string | null;
  updatedAt: Date;
}

const recentCount = 5;

/** A task without a name has that of the scheduled task whose latest run it shows. */
const shownName = sql<string | null>`coalesce(nullif(chats.name, ''), (
  SELECT task.name FROM task_run_logs AS run JOIN scheduled_tasks AS task ON task.id = run.task_id
  WHERE run.chat_id = chats.id ORDER BY run.run_at DESC, run.id DESC LIMIT 1))`;

/**
 * Returns the most recently updated tasks for the menu of the tray. Of the scheduled runs, only the newest is among them:
 * those of a frequent schedule would crowd out everything else.
 */
export function readDesktopRecentChats(scope: LocalIdentityScope): DesktopRecentChat[] {
  const newestRun = runWithChatIdentityScope(scope, () => listRecentScheduledChatIds(1));
  const condition = or(notCronExecutionChatPredicate(), isAmong(chats.id, newestRun));
  return readChats(scope, condition).orderBy(desc(chats.updatedAt)).limit(recentCount).all();
}

/** Returns the given tasks, as far as the menu may show them. */
export function readDesktopChats(
  scope: LocalIdentityScope,
  ids: readonly string[],
): DesktopRecentChat[] {
  return readChats(scope, isAmong(chats.id, ids)).all();
}

/** Returns the task of a conversation, unless the user has put it away. */
export function findVisibleTask(
  subChatId: string,
): { chatId: string; name: string | null } | undefined {
  const scope = requireChatIdentityScope();
  const conversation = prepared<{ chatId: string }>(
    'SELECT chat_id AS chatId FROM sub_chats WHERE id = $subChatId',
  ).get({ subChatId });
  if (!conversation) return undefined;
  const task = readChats(
    scope,
    sql`${chats.id} = ${conversation.chatId} AND ${chats.chatType} = 'task'`,
  ).get();
  return task && { chatId: task.id, name: task.name };
}

function readChats(scope: LocalIdentityScope, condition = sql`1`) {
  assertLocalIdentityScope(scope);
  return runWithChatIdentityScope(scope, () =>
    getDatabase()
      .select({
        id: chats.id,
        name: shownName,
        projectId: chats.projectId,
        updatedAt: chats.updatedAt,
      })
      .from(chats)
      .where(
        and(
          isNull(chats.archivedAt),
          isNull(chats.deletedAt),
          nativeChatCondition(chats.ext),
          eq(chats.identityKey, scope.identityKey),
          condition,
        ),
      )
      .$dynamic(),
  );
}
