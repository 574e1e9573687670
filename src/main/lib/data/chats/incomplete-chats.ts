import { and, eq, isNotNull, sql, type SQL } from 'drizzle-orm';
import { getDatabase } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import {
  assertChatIdentityAccess,
  chatIdentityCondition,
  identityTransaction,
} from '../ownership.ts';
import { notifyManagedConversationChanged } from './conversation-changes.ts';
import { updateChatExt } from './ext.ts';
import { chats } from './schema.ts';

// A chat is incomplete while it is being copied or deleted. It counts as deleted but is hidden from the trash.
// If the application exits meanwhile, the chat is removed after the next start.

/** The member of `ext` that marks an incomplete chat. */
const incompleteKey = 'isIncomplete';

/** Returns the column values that mark a chat as incomplete. */
export function asIncomplete(ext: Record<string, unknown> = {}): { ext: string; deletedAt: Date } {
  return { ext: JSON.stringify({ ...ext, [incompleteKey]: true }), deletedAt: new Date() };
}

/** Makes a fully copied chat visible to its owner. */
export function completeChat(chatId: string): void {
  identityTransaction(() => {
    assertChatIdentityAccess(chatId);
    updateChatExt(chatId, (ext) => delete ext[incompleteKey]);
    const complete = getDatabase().update(chats).set({ deletedAt: null });
    runMetadataWrite(getDatabase(), 'chats', complete.where(eq(chats.id, chatId)));
  });
  notifyManagedConversationChanged(chatId, 'updated');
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
  return sql`coalesce(iif(json_valid(${chats.ext}), ${chats.ext} ->> ${`$.${incompleteKey}`}, 0), 0) = 1`;
}
