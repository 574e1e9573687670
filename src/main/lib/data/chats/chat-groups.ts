import { and } from 'drizzle-orm';
import { CodedError } from '#shared/errors.ts';
import { getDatabase } from '../db/database.ts';
import { identityTransaction } from '../ownership.ts';
import { sidebarGroup } from './core/chat-fields.ts';
import { activeNativeChatConditions } from './chat-lists.ts';
import { assertChatInCurrentMode } from './chat-records.ts';
import { notifyManagedConversationChanged } from './core/conversation-changes.ts';
import { ChatFields, updateChatFields } from './core/define-chat-field.ts';
import { type ChatRow, getChatRow } from './read-chats.ts';
import { chats } from './schema.ts';

/** Puts a chat into the sidebar group of that colour. Without a colour, the chat leaves its group. */
export function setChatGroupColor(change: { id: string; groupColor?: string | null }): ChatRow {
  const { id, groupColor } = change;
  const chat = getChatRow(id);
  if (!chat) {
    const details = { reason: 'CHAT_NOT_FOUND' };
    throw new CodedError('CHAT_NOT_FOUND', { message: 'Chat not found', details });
  }
  assertChatInCurrentMode(chat);
  writeGroup(id, groupColor);
  notifyManagedConversationChanged(id, 'updated');
  return getChatRow(id)!;
}

/** Dissolves a sidebar group. Archived and deleted chats stay in it. */
export function clearChatGroup(groupId: string): { success: true; clearedCount: number } {
  const members = identityTransaction(() => {
    const found = getDatabase()
      .select({ id: chats.id, ext: chats.ext })
      .from(chats)
      .where(and(...activeNativeChatConditions()))
      .all()
      .filter((chat) => {
        const { sidebarGroupId, sidebarGroupColor } = new ChatFields(chat.ext).getAll(sidebarGroup);
        return (sidebarGroupId ?? sidebarGroupColor) === groupId;
      });
    for (const { id } of found) writeGroup(id, null);
    return found;
  });
  for (const { id } of members) notifyManagedConversationChanged(id, 'updated');
  return { success: true, clearedCount: members.length };
}

function writeGroup(chatId: string, color: string | null | undefined): void {
  updateChatFields(chatId, (fields) => {
    for (const field of Object.values(sidebarGroup)) fields.set(field, color || undefined);
  });
}
