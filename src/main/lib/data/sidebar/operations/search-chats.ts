import { and, desc, isNull, not } from 'drizzle-orm';
import { containsWords } from '#shared/messages/search-snippet.ts';
import type { TaskSearchHit } from '#shared/sidebar/sidebar-records.ts';
import { searchCronTasksByName } from '../../chats/scheduled-task-entries.ts';
import { chats } from '../../chats/schema.ts';
import { getCurrentSessionNamespace } from '../../chats/core/session-namespace.ts';
import { getDatabase } from '../../db/database.ts';
import { searchMessagesGlobal } from '../../messages/message-search.ts';
import { notCronExecutionChatPredicate } from '../../scheduled-tasks/run-conditions.ts';
import { isAmong } from '../../sync/presence.ts';
import { ownTaskCondition } from '../task-conditions.ts';

/**
 * Finds the tasks that contain all the words, including archived ones. Matches in the name come first, but leave room
 * for those in messages. If the list has `limit` tasks, there may be more.
 */
export function searchChatsByContent({
  query,
  limit,
  includeCronTasks = false,
}: {
  query: string;
  limit: number;
  includeCronTasks?: boolean;
}): TaskSearchHit[] {
  const found = new Map<string, TaskSearchHit>();
  const hitOf = (id: string, name: string | null): TaskSearchHit => {
    const hit = found.get(id) ?? { id, name, messages: [] };
    found.set(id, hit);
    return hit;
  };
  for (const { id, name } of findTasksByName(query)) hitOf(id, name);
  if (includeCronTasks) {
    for (const task of searchCronTasksByName({ query, limit })) hitOf(task.chatId, task.chatName);
  }
  for (const message of searchMessagesGlobal({ query, limit })) {
    const { chatId, chatName, subChatId, messageId, snippet, isInToolCall, createdAt } = message;
    const shown = { subChatId, messageId, snippet, isInToolCall, createdAt };
    hitOf(chatId, chatName).messages.push(shown);
  }
  const hits = [...found.values()];
  const byMessage = hits.filter(({ messages }) => messages.length > 0);
  const reserved = Math.min(byMessage.length, Math.floor(limit / 2));
  const first = new Set(byMessage.slice(0, reserved));
  for (const hit of hits) if (first.size < limit) first.add(hit);
  return hits.filter((hit) => first.has(hit));
}

/** The runs of a schedule share its name, so only the latest one is listed. */
function findTasksByName(query: string): { id: string; name: string | null }[] {
  const tasks = getDatabase()
    .select({ id: chats.id, name: chats.name })
    .from(chats)
    .where(and(ownTaskCondition(getCurrentSessionNamespace()), isNull(chats.deletedAt)))
    .orderBy(desc(chats.lastRoundStartedAt))
    .all()
    .filter(({ name }) => name !== null && containsWords(name, query));
  const runs = listScheduledRuns(tasks.map(({ id }) => id));
  const schedules = new Set<string | null>();
  return tasks.filter(({ id, name }) => {
    if (!runs.has(id)) return true;
    const isLatest = !schedules.has(name);
    schedules.add(name);
    return isLatest;
  });
}

function listScheduledRuns(chatIds: readonly string[]): Set<string> {
  const query = getDatabase().select({ id: chats.id }).from(chats);
  const isRun = and(isAmong(chats.id, chatIds), not(notCronExecutionChatPredicate()));
  return new Set(
    query
      .where(isRun)
      .all()
      .map(({ id }) => id),
  );
}
