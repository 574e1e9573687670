import { and, eq, isNotNull, sql, type SQL } from 'drizzle-orm';
import { getDatabase } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import {
  assertChatIdentityAccess,
  chatIdentityCondition,
  identityTransaction,
} from '../ownership.ts';
import { notifyConversationChanged } from './conversation-changes.ts';
import { updateChatExt } from './ext.ts';
import { chats } from './schema.ts';

// A chat of which only a part is there, since it is being copied or deleted. Nobody can work in it, as in one
// from the trash, but the trash does not show it. What the end of the application leaves is removed later.

/** In the ext of such a chat. */
const member = 'isIncomplete';

/** For the row of a chat that is still to be filled, or that loses what it has. */
export function asIncomplete(ext: Record<string, unknown> = {}): { ext: string; deletedAt: Date } {
  return { ext: JSON.stringify({ ...ext, [member]: true }), deletedAt: new Date() };
}

/** Everything is there: now its owner sees it. */
export function completeChat(chatId: string): void {
  identityTransaction(() => {
    assertChatIdentityAccess(chatId);
    updateChatExt(chatId, (ext) => delete ext[member]);
    const complete = getDatabase().update(chats).set({ deletedAt: null });
    runMetadataWrite('chats', complete.where(eq(chats.id, chatId)));
  });
  notifyConversationChanged({ chatId, type: 'updated' });
}

export function listIncompleteChats(): string[] {
  return getDatabase()
    .select({ id: chats.id })
    .from(chats)
    .where(and(chatIdentityCondition(), isNotNull(chats.deletedAt), isIncomplete()))
    .all()
    .map(({ id }) => id);
}

export function isIncomplete(): SQL {
  return sql`coalesce(iif(json_valid(${chats.ext}), ${chats.ext} ->> ${`$.${member}`}, 0), 0) = 1`;
}
