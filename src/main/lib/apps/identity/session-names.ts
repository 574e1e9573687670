import { and, asc, eq, gte, isNotNull, isNull, or } from 'drizzle-orm';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { messages } from '#main/lib/data/messages/schema.ts';
import { chatIdentityCondition } from '#main/lib/data/ownership.ts';

export interface SessionNameCandidate {
  readonly sessionId: string;
  readonly name: string;
  readonly sessionNamespace: string;
}

/** Returns the names of the identity's sessions that were used since the given time, oldest first. */
export function listDesktopSessionNameBackfillCandidates(since: Date): SessionNameCandidate[] {
  const { sessionId } = subChats;
  const { name, sessionNamespace, createdAt, updatedAt, deletedAt } = chats;
  const isRecentMessage = and(eq(messages.role, 'user'), gte(messages.createdAt, since));
  const rows = getDatabase()
    .select({ sessionId, name, sessionNamespace })
    .from(chats)
    .innerJoin(subChats, eq(subChats.chatId, chats.id))
    .leftJoin(messages, and(eq(messages.chatId, chats.id), isRecentMessage))
    .where(
      and(
        chatIdentityCondition(),
        isNull(deletedAt),
        isNotNull(sessionId),
        or(gte(createdAt, since), gte(updatedAt, since), isNotNull(messages.id)),
      ),
    )
    .groupBy(sessionId, name, sessionNamespace, updatedAt)
    .orderBy(asc(updatedAt), asc(sessionId))
    .all();
  return rows.flatMap((row) => {
    const trimmed = row.name?.trim();
    return row.sessionId && trimmed
      ? [{ sessionId: row.sessionId, name: trimmed, sessionNamespace: row.sessionNamespace }]
      : [];
  });
}
