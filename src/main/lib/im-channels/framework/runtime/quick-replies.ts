import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ReplyTarget } from '../plugins/reply-records.ts';
import type { InboundMessage } from '../plugins/inbound-message.ts';
import type { ChannelAccess } from './channel-manager.ts';

interface Deps {
  channels: Pick<ChannelAccess, 'getPlugin' | 'sendFinal'>;
  log: CategoryLogger;
}

/** Sends short texts of the application itself into conversations. A failure is logged and never thrown. */
export class QuickReplies {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Answers a message. With `isAnswered` false, the agent's answer is still to come. */
  sendChannelQuickReply(
    message: InboundMessage,
    text: string,
    options?: { isAnswered: boolean },
  ): Promise<void> {
    const { channelId, conversationId, conversationType, replyContext: opaqueRoute } = message;
    return this.send({ channelId, conversationId, conversationType, opaqueRoute }, text, options);
  }

  async send(
    target: ReplyTarget,
    text: string,
    { isAnswered: turnComplete } = { isAnswered: true },
  ): Promise<void> {
    const { channels, log } = this.#deps;
    const { channelId } = target;
    if (!channels.getPlugin(channelId)) {
      log.warn('Cannot send quick reply, plugin not found', { channelId });
      return;
    }
    try {
      const { status, error } = await channels.sendFinal({
        target,
        presentation: { kind: 'text', text },
        deliveryHints: { purpose: 'system', forcePlainText: true, turnComplete },
      });
      if (status === 'failed') {
        log.warn('Quick reply delivery failed', { channelId, error: error?.message });
      }
    } catch (error) {
      log.error('Failed to send quick reply', { channelId, error: errorMessage(error) });
    }
  }
}
