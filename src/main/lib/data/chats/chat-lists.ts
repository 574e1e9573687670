import { and, desc, eq, isNull, type SQL } from 'drizzle-orm';
import { getDatabase } from '../db/database.ts';
import { chatIdentityCondition } from '../ownership.ts';
import { nativeChatCondition } from './core/chat-conditions.ts';
import type { ChatRow } from './read-chats.ts';
import { chats } from './schema.ts';
import { getCurrentSessionNamespace } from './core/session-namespace.ts';

/** Selects the identity's native chats in the current app mode that are neither archived nor deleted. */
export function activeNativeChatConditions(): SQL[] {
  return [
    chatIdentityCondition(),
    nativeChatCondition(chats.ext),
    eq(chats.sessionNamespace, getCurrentSessionNamespace()),
    isNull(chats.archivedAt),
    isNull(chats.deletedAt),
  ];
}

/** Lists the active chats, most recently updated first. */
export function listRecentChats(page: {
  limit: number;
}): Pick<ChatRow, 'id' | 'name' | 'projectId' | 'updatedAt'>[] {
  const { id, name, projectId, updatedAt } = chats;
  return getDatabase()
    .select({ id, name, projectId, updatedAt })
    .from(chats)
    .where(and(...activeNativeChatConditions()))
    .orderBy(desc(updatedAt), desc(id))
    .limit(page.limit)
    .all();
}
