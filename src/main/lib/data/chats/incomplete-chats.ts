import { and, eq, isNotNull, not, type SQL } from 'drizzle-orm';
import * as z from 'zod';
import { getDatabase } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import {
  assertChatIdentityAccess,
  chatIdentityCondition,
  identityTransaction,
} from '../ownership.ts';
import { notifyManagedConversationChanged } from './core/conversation-changes.ts';
import { ChatFields, defineChatField } from './core/define-chat-field.ts';
import { chats } from './schema.ts';

// A chat is incomplete while it is being copied or deleted. It counts as deleted but is hidden from the trash.
// If the application exits meanwhile, the chat is removed after the next start.

const isIncompleteField = defineChatField({
  name: 'isIncomplete',
  schema: z.boolean(),
  sync: true,
});

/** Returns the column values that mark a chat as incomplete. */
export function asIncomplete(fields = new ChatFields()): { ext: string; deletedAt: Date } {
  return { ext: JSON.stringify(fields.set(isIncompleteField, true)), deletedAt: new Date() };
}

/** Makes a fully copied chat visible to its owner. */
export function completeChat(chatId: string): void {
  completeChats(new Map([[chatId, null]]));
}

/**
 * Makes all of the chats visible or none. A chat with a time has been in the trash since then. What `alsoWrite` writes is
 * committed with them.
 */
export function completeChats(
  deletionTimes: ReadonlyMap<string, Date | null>,
  alsoWrite?: () => void,
): void {
  identityTransaction(() => {
    for (const [chatId, deletedAt] of deletionTimes) {
      assertChatIdentityAccess(chatId);
      isIncompleteField.write(chatId, undefined);
      const complete = getDatabase().update(chats).set({ deletedAt });
      runMetadataWrite(getDatabase(), 'chats', complete.where(eq(chats.id, chatId)));
    }
    alsoWrite?.();
  });
  for (const chatId of deletionTimes.keys()) notifyManagedConversationChanged(chatId, 'updated');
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
  return not(isIncompleteField.isUnset());
}
