import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';

const log = createCategoryLogger('Chats');
const reportFailure = (error: unknown): void =>
  log.warn('A session change listener failed', { error });

/** Announces that a conversation and its task were renamed. */
export const sessionTitleChanges = new Emitter<{ chatId: string; subChatId: string; name: string }>(
  reportFailure,
);

/** Announces that a chat gained a conversation. */
export const conversationBranchCreations = new Emitter<{ chatId: string }>(reportFailure);

export function publishConversationBranchCreated(chatId: string): void {
  conversationBranchCreations.emit({ chatId });
}

/** Announces that a conversation uses another model from its next turn on. */
export const modelSelectionChanges = new Emitter<{
  scope: 'session';
  subChatId: string;
  model: string;
}>(reportFailure);
