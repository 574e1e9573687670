import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';

export type ConversationChangeType = 'updated' | 'archived' | 'unarchived' | 'deleted';

/** A chat as it was before its deletion. Listeners may no longer be able to read its rows. */
export interface ConversationTarget {
  subChatIds: readonly string[];
  /** The chat's `ext` text. */
  metadata: string | null;
  /** False when the chat was only moved to the trash. */
  isPermanent: boolean;
}

type ManagedChangeListener = (
  chatId: string,
  type: ConversationChangeType,
  subChatId?: string,
  target?: ConversationTarget,
) => void;

const log = createCategoryLogger('Chats');
const changes = new Emitter<{ chatId: string; type: ConversationChangeType }>((error) =>
  log.warn('A conversation change listener failed', { error }),
);
const managedListeners = new Set<ManagedChangeListener>();

/** Registers a listener for lists and views. Its exceptions are logged and ignored. */
export const onConversationChanged = changes.on;

/** Registers a listener for the owner of managed conversations. Its exceptions reach the notifier. */
export function onManagedConversationChanged(listener: ManagedChangeListener): Dispose {
  managedListeners.add(listener);
  return () => void managedListeners.delete(listener);
}

/** Announces a change after it was committed. A deletion must come with its `target`. */
export function notifyManagedConversationChanged(
  chatId: string,
  type: ConversationChangeType,
  subChatId?: string,
  target?: ConversationTarget,
): void {
  if (type === 'deleted' && !target) {
    throw new Error('Conversation deletion requires a captured target snapshot');
  }
  changes.emit({ chatId, type });
  for (const listener of Array.from(managedListeners)) listener(chatId, type, subChatId, target);
}
