import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertChatIdentityAccess, assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { type DesktopApiIpc, desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type {
  ChatMessagesInvalidated,
  ChatWindowPayloads,
} from '#shared/chat-session/window-events.ts';
import type { DesktopEvents } from '#shared/desktop-api.ts';

const log = createCategoryLogger('ChatBroadcast');

interface Deps {
  desktop: Pick<DesktopApiIpc, 'broadcast'>;
}

/**
 * Tells the windows what happens in the conversations. Each event belongs to the identity of the running
 * operation, which must own what the event is about; pages drop those of another identity.
 */
export class ChatWindowBroadcast {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  broadcastToAllWindows<Channel extends keyof ChatWindowPayloads>(
    channel: Channel,
    payload: ChatWindowPayloads[Channel],
  ): void {
    const identityScope = getChatIdentityScope();
    assertLocalIdentityScope(identityScope);
    const { chatId, subChatId, subChatIds = [] }: Subject = payload;
    if (subChatId) assertSubChatIdentityAccess(subChatId, chatId);
    else if (chatId) assertChatIdentityAccess(chatId);
    for (const id of subChatIds) assertSubChatIdentityAccess(id);
    const event = { ...payload, identityScope } as unknown as DesktopEvents[Channel];
    this.#deps.desktop.broadcast(channel, event);
  }

  broadcastTitleUpdated(chatId: string, subChatId: string, title: string): void {
    this.broadcastToAllWindows('chat:title-updated', { chatId, subChatId, title });
  }

  /** Pages read the messages of these conversations again. */
  broadcastChatMessagesInvalidated({ subChatIds, reason }: ChatMessagesInvalidated): void {
    const ids = [...new Set(subChatIds)].filter((id) => id !== '');
    if (ids.length === 0) return;
    log.info('Broadcasting chat messages invalidation', { reason, subChatCount: ids.length });
    this.broadcastToAllWindows('chat:messages-invalidated', { subChatIds: ids, reason });
  }
}

interface Subject {
  chatId?: string;
  subChatId?: string;
  subChatIds?: string[];
}

export const chatWindowBroadcast = new ChatWindowBroadcast({ desktop: desktopApiIpc });
