import { Emitter } from '#shared/async/emitter.ts';

/** What became of a chat, or of one of its conversations. */
export interface ConversationChange {
  chatId: string;
  type: 'updated' | 'archived' | 'unarchived' | 'deleted';
  subChatId?: string;
}

const changes = new Emitter<ConversationChange>();

/** For lists and views that show chats; a change is announced after it was stored. */
export const onConversationChanged = changes.on;
export const notifyConversationChanged = (change: ConversationChange): void => changes.emit(change);
