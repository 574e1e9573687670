import { and, desc, eq, isNull } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { containsWords } from '#shared/messages/search-snippet.ts';
import { getDatabase } from '../db/database.ts';
import { chatIdentityCondition } from '../ownership.ts';
import { scheduledTasks, taskRunLogs } from '../scheduled-tasks/schema.ts';
import { chats } from './schema.ts';
import { getCurrentSessionNamespace } from './core/session-namespace.ts';

/** A scheduled task, represented by the chat of its latest run. */
interface CronTaskEntry {
  chatId: string;
  chatName: string;
  projectId: string | null;
  chatUpdatedAt: Date;
  cronTask: { id: string; name: string; localProjectId: string | null };
}

/** Finds the scheduled tasks whose names contain all the words. A task that has no run to open is left out. */
export function searchCronTasksByName(search: { query: string; limit: number }): CronTaskEntry[] {
  const { id, name, localProjectId, identityKey, sessionNamespace, deletedAt } = scheduledTasks;
  return getDatabase()
    .select({ id, name, localProjectId })
    .from(scheduledTasks)
    .where(
      and(
        eq(identityKey, requireChatIdentityScope().identityKey),
        eq(sessionNamespace, getCurrentSessionNamespace()),
        isNull(deletedAt),
      ),
    )
    .all()
    .filter((task) => containsWords(task.name, search.query))
    .flatMap((cronTask) => {
      const run = findLatestRunChat(cronTask.id);
      return run ? [{ ...run, chatName: cronTask.name, cronTask }] : [];
    })
    .sort((a, b) => b.chatUpdatedAt.getTime() - a.chatUpdatedAt.getTime())
    .slice(0, search.limit);
}

function findLatestRunChat(taskId: string) {
  return getDatabase()
    .select({
      chatId: chats.id,
      projectId: chats.projectId,
      chatUpdatedAt: chats.lastRoundStartedAt,
    })
    .from(taskRunLogs)
    .innerJoin(chats, eq(chats.id, taskRunLogs.chatId))
    .where(and(eq(taskRunLogs.taskId, taskId), chatIdentityCondition(), isNull(chats.deletedAt)))
    .orderBy(desc(taskRunLogs.runAt))
    .get();
}
