import { and, desc, isNull } from 'drizzle-orm';
import type { TaskSearchHit } from '#shared/sidebar/sidebar-records.ts';
import { searchCronTasksByName } from '../chats/scheduled-task-entries.ts';
import { chats } from '../chats/schema.ts';
import { getCurrentSessionNamespace } from '../chats/session-namespace.ts';
import { getDatabase } from '../db/database.ts';
import { searchMessagesGlobal } from '../messages/message-search.ts';
import { ownTaskCondition } from './task-conditions.ts';

/** Finds the tasks that contain all the words, including archived ones. Matches in the name come first. */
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
    const { chatId, chatName, subChatId, messageId, snippet, createdAt } = message;
    hitOf(chatId, chatName).messages.push({ subChatId, messageId, snippet, createdAt });
  }
  return [...found.values()].slice(0, limit);
}

function findTasksByName(query: string): { id: string; name: string | null }[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  if (words.length === 0) return [];
  const tasks = getDatabase()
    .select({ id: chats.id, name: chats.name })
    .from(chats)
    .where(and(ownTaskCondition(getCurrentSessionNamespace()), isNull(chats.deletedAt)))
    .orderBy(desc(chats.lastRoundStartedAt))
    .all();
  // SQLite's lower() handles only ASCII letters.
  return tasks.filter(({ name }) => words.every((word) => name?.toLowerCase().includes(word)));
}
