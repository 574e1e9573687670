import { and, eq, inArray, or } from 'drizzle-orm';
import { getDatabase } from '../db/database.ts';
import { chatIdentityCondition } from '../ownership.ts';
import { chats, subChats } from './schema.ts';

/** Returns the titles of the identity's tasks, by the id of a conversation or of its engine session. */
export function getLocalSessionTitles(sessionIds: string[]): Map<string, string> {
  const isWanted = or(inArray(subChats.sessionId, sessionIds), inArray(subChats.id, sessionIds));
  const rows = getDatabase()
    .select({ id: subChats.id, sessionId: subChats.sessionId, title: chats.name })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(and(chatIdentityCondition(), isWanted))
    .all();
  const titles = new Map<string, string>();
  for (const sessionId of sessionIds) {
    const title = rows.find((row) => row.id === sessionId || row.sessionId === sessionId)?.title;
    if (title) titles.set(sessionId, title);
  }
  return titles;
}
