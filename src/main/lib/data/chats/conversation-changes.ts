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

/** What has happened to a conversation since somebody began to work on it. */
export interface ConversationAuthorityRevision {
  /** Grows with each change of its chat. */
  readonly revision: number;
  /** Grows when the conversation itself is deleted. */
  readonly deletedRevision: number;
  release: () => void;
}

/**
 * For work that takes long and must not end on another conversation than it began with. Without a sub-chat, it is
 * about the whole chat.
 */
export function captureConversationAuthorityRevision(
  chatId: string,
  subChatId?: string,
): ConversationAuthorityRevision {
  let revision = 0;
  let deletedRevision = 0;
  const release = onConversationChanged((change) => {
    if (change.chatId !== chatId) return;
    revision += 1;
    // One that names no conversation is about all of them.
    const isOther = subChatId !== undefined && (change.subChatId ?? subChatId) !== subChatId;
    if (change.type === 'deleted' && !isOther) deletedRevision += 1;
  });
  return {
    get revision() {
      return revision;
    },
    get deletedRevision() {
      return deletedRevision;
    },
    release,
  };
}
