import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createAutoReplyFinalMessageRequest } from '../platform-adapter/message-requests.ts';
import type { InboundMessage } from '../plugins/inbound-message.ts';
import {
  buildAutoReplyFromQueueState,
  type InputQueueState,
} from '../platform-adapter/auto-reply.ts';
import type { ChannelAccess } from '../runtime/channel-manager.ts';

interface Deps {
  channels: Pick<ChannelAccess, 'getPlugin' | 'sendFinal'>;
  getChatSessions: () => Pick<ChatSessions, 'sessions' | 'queue'>;
  log: CategoryLogger;
}

/** Tells the sender of a message at once what happens with it, on the platforms that ask for it. */
export class AutoReplies {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async send(message: InboundMessage, subChatId: string, isQueued: boolean): Promise<void> {
    const { channels, log } = this.#deps;
    const { channelId } = message;
    // An answer that starts right away needs no announcement, because it appears while it is written.
    const when = channels.getPlugin(channelId)?.ingress?.autoReply ?? 'queued';
    if (when === 'never' || (when === 'queued' && !isQueued)) return;
    try {
      const state = this.#readQueue(subChatId);
      const context = buildAutoReplyFromQueueState(message, isQueued, state);
      const { status, error } = await channels.sendFinal(
        createAutoReplyFinalMessageRequest({ context }),
      );
      if (status === 'failed') {
        log.warn('Automatic reply delivery failed', { channelId, error: error?.message });
      }
    } catch (error) {
      log.warn('Failed to send automatic reply', { channelId, error: errorMessage(error) });
    }
  }

  #readQueue(subChatId: string): InputQueueState {
    const { sessions, queue } = this.#deps.getChatSessions();
    const turn = sessions.getRunningTurn(subChatId);
    const { items } = queue.getQueueState(subChatId);
    return {
      running: turn && { callerContext: turn.callerContext, startedAt: turn.startedAt.getTime() },
      queued: items.filter(({ state }) => state === 'queued'),
    };
  }
}
