import { useEffect } from 'react';
import type { Dispose } from '#shared/async/disposable.ts';
import { getDesktopApi } from '../../desktop/desktop-api.ts';
import { useRpc } from '../../identity/page-context.ts';
import { createPageLogger } from '../../logging/page-logger.ts';

type TaskContentTarget =
  | { type: 'subchat'; chatId: string; subChatId: string }
  | { type: 'draft'; draftId: string };

interface ChatReader {
  getSubChat: (
    id: string,
  ) => Promise<{ chatId: string; chat: { id: string; deletedAt?: unknown } } | null>;
  getSessionDraft: (
    subChatId: string,
  ) => Promise<{ subChatId: string; chatId: string; status: string } | null>;
}

/** Holds the content that the page has opened for tasks, such as previews. */
interface TaskContentRegistry {
  setAuthorization: (isAuthorized: (target: TaskContentTarget) => Promise<boolean>) => Dispose;
  /** Releases the content of one task, or all content. */
  revoke: (chatId?: string) => Promise<{ status: string }[]>;
}

interface IdentityState {
  sessionGeneration: number;
  identityVersion: number | null;
}

interface BridgeProps {
  registry: TaskContentRegistry;
  onChatDeleted: (listener: (chatId: string) => void) => Dispose;
}

const log = createPageLogger('TaskContent');

/** Returns whether the target is a live conversation or draft of the user. A failure counts as no. */
export async function isTaskContentAuthorized(
  target: TaskContentTarget,
  chats: ChatReader,
): Promise<boolean> {
  const id = target.type === 'draft' ? target.draftId : target.subChatId;
  const isOfChat = (chatId: string): boolean => target.type === 'draft' || chatId === target.chatId;
  try {
    const subChat = target.type === 'subchat' && (await chats.getSubChat(id));
    if (subChat) {
      return isOfChat(subChat.chatId) && isOfChat(subChat.chat.id) && !subChat.chat.deletedAt;
    }
    const draft = await chats.getSessionDraft(id);
    const isOpen = draft?.status === 'draft' || draft?.status === 'creating';
    return isOpen && draft.subChatId === id && isOfChat(draft.chatId);
  } catch {
    return false;
  }
}

/** Account events can arrive twice or out of order, so only a later state counts. */
export function isLaterIdentityState(
  next: IdentityState,
  seen: IdentityState | undefined,
): boolean {
  if (next.sessionGeneration !== seen?.sessionGeneration) {
    return next.sessionGeneration > (seen?.sessionGeneration ?? -Infinity);
  }
  if (next.identityVersion === null || seen.identityVersion === null) {
    return next.identityVersion !== seen.identityVersion;
  }
  return next.identityVersion > seen.identityVersion;
}

/** Authorises task content for the page, and revokes it when a task is deleted or the identity changes. */
export function TaskContentAuthorizationBridge({ registry, onChatDeleted }: BridgeProps): null {
  const { chats } = useRpc();
  useEffect(() => {
    const reader: ChatReader = {
      getSubChat: (id) => chats.getSubChat.query({ id }),
      getSessionDraft: (subChatId) => chats.getSessionDraft.query({ subChatId }),
    };
    const revoke = async (chatId?: string): Promise<void> => {
      const results = await registry.revoke(chatId);
      if (results.some(({ status }) => status === 'failed' || status === 'refused')) {
        log.warn('Task content release requires retry', { results });
      }
    };
    let seen: IdentityState | undefined;
    const subscriptions = [
      registry.setAuthorization((target) => isTaskContentAuthorized(target, reader)),
      onChatDeleted((chatId) => void revoke(chatId)),
      getDesktopApi().onAuthContextChanged?.((state) => {
        if (!isLaterIdentityState(state, seen)) return;
        seen = state;
        void revoke();
      }),
    ];
    return () => subscriptions.forEach((unsubscribe) => unsubscribe?.());
  }, [chats, registry, onChatDeleted]);
  return null;
}
