import type { TaskSearchHit } from '#shared/sidebar/sidebar-records.ts';
import { prepared } from '../db/database.ts';
import { searchMessagesGlobal } from '../messages/message-search.ts';
import { readOwner } from './active-tasks.ts';

/** The tasks, archived ones too, that hold the words: first those that do in their names, then in messages. */
export function searchChatsByContent({
  query,
  limit,
}: {
  query: string;
  limit: number;
}): TaskSearchHit[] {
  const found = new Map<string, TaskSearchHit>();
  const hitOf = (id: string, name: string | null): TaskSearchHit => {
    const hit = found.get(id) ?? { id, name, messages: [] };
    found.set(id, hit);
    return hit;
  };
  for (const { id, name } of findTasksByName(query)) hitOf(id, name);
  for (const message of searchMessagesGlobal({ query, limit })) {
    const { chatId, chatName, subChatId, messageId, snippet, createdAt } = message;
    hitOf(chatId, chatName).messages.push({ subChatId, messageId, snippet, createdAt });
  }
  return [...found.values()].slice(0, limit);
}

function findTasksByName(query: string): { id: string; name: string }[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  if (words.length === 0) return [];
  // The database knows the lower case of English letters only.
  return prepared<{ id: string; name: string }>(
    `SELECT id, name FROM chats
     WHERE identity_key = $owner AND session_namespace = $sessionNamespace AND deleted_at IS NULL
       AND chat_type = 'task' AND name IS NOT NULL
     ORDER BY last_round_started_at DESC`,
  )
    .all(readOwner())
    .filter(({ name }) => words.every((word) => name.toLowerCase().includes(word)));
}
