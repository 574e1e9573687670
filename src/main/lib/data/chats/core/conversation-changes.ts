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

/** Live counters of the changes to a conversation. Compare them before and after a wait. */
interface ConversationAuthorityRevision {
  /** Grows with each change to the chat. */
  readonly revision: number;
  /** Grows when the conversation itself is deleted. */
  readonly deletedRevision: number;
  readonly release: () => void;
}

interface AuthorityRecord {
  revision: number;
  deletedRevision: number;
  holders: number;
}

const log = createCategoryLogger('Chats');
const changes = new Emitter<{ chatId: string; type: ConversationChangeType }>((error) =>
  log.warn('A conversation change listener failed', { error }),
);
const managedListeners = new Set<ManagedChangeListener>();
/** Records by chat id and sub-chat id. The key `undefined` stands for the whole chat. */
const authorityRecords = new Map<string, Map<string | undefined, AuthorityRecord>>();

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
  for (const [heldId, record] of authorityRecords.get(chatId) ?? []) {
    record.revision += 1;
    const isAffected =
      heldId === undefined ||
      subChatId === undefined ||
      subChatId === heldId ||
      target?.subChatIds.includes(heldId);
    if (type === 'deleted' && isAffected) record.deletedRevision += 1;
  }
  changes.emit({ chatId, type });
  for (const listener of Array.from(managedListeners)) listener(chatId, type, subChatId, target);
}

/**
 * Lets long-running work detect that its conversation was changed or deleted in the meantime. Without a
 * sub-chat id, the counters cover the whole chat.
 */
export function captureConversationAuthorityRevision(
  chatId: string,
  subChatId?: string,
): ConversationAuthorityRevision {
  const records = authorityRecords.get(chatId) ?? new Map<string | undefined, AuthorityRecord>();
  const record = records.get(subChatId) ?? { revision: 0, deletedRevision: 0, holders: 0 };
  authorityRecords.set(chatId, records.set(subChatId, record));
  record.holders += 1;
  let isReleased = false;
  return Object.freeze({
    get revision() {
      return record.revision;
    },
    get deletedRevision() {
      return record.deletedRevision;
    },
    release() {
      if (isReleased) return;
      isReleased = true;
      record.holders -= 1;
      if (record.holders === 0) records.delete(subChatId);
      if (records.size === 0) authorityRecords.delete(chatId);
    },
  });
}
