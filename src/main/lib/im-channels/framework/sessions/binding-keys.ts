import type { ConversationType } from '#shared/im-channels/channels.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  BindingKey,
  ChannelPluginDefinition,
  StoredChannelContext,
} from '../plugins/channel-plugin.ts';
import type { InboundMessage } from '../plugins/inbound-message.ts';

interface Deps {
  getPlugin: (channelId: string) => ChannelPluginDefinition | null;
  log: CategoryLogger;
}

/** Returns the key that stands for a sender in a direct conversation, or for a group. */
export function computeBindingKey(
  conversationType: ConversationType,
  senderId: string,
  senderStaffId: string | undefined,
  conversationId: string,
): string {
  return conversationType === 'group'
    ? `group:${conversationId}`
    : `direct:${senderStaffId || senderId}`;
}

/**
 * Derives the keys by which senders and groups are paired. A platform's own rule comes first. If it throws, the
 * generic rule applies.
 */
export class BindingKeys {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getBindingKeyForMessage(message: InboundMessage): BindingKey {
    const { channelId, conversationType, sender, conversationId } = message;
    const own = this.#callHook('Channel binding-key resolver failed, using generic fallback', () =>
      this.#deps.getPlugin(channelId)?.security.resolveBindingKey?.(message),
    );
    return own ?? genericKey(conversationType, sender.id, sender.staffId, conversationId);
  }

  /** Returns the keys under which the conversation can be paired, the most specific one first. */
  resolveBindingKeyCandidates(channelId: string, stored: StoredChannelContext): BindingKey[] {
    const candidates =
      this.#callHook('Stored binding-key resolver failed, using generic fallback', () =>
        this.#deps.getPlugin(channelId)?.security.resolveBindingKeyCandidatesFromStored?.(stored),
      ) ?? [];
    const { conversationType = 'direct', fromId = '', imConversationId, channelData } = stored;
    const staffId = channelData?.senderStaffId;
    const generic = genericKey(
      conversationType,
      fromId,
      typeof staffId === 'string' ? staffId : undefined,
      imConversationId,
    );
    const isKnown = candidates.some(({ bindingKey }) => bindingKey === generic.bindingKey);
    return isKnown ? candidates : [...candidates, generic];
  }

  resolveBindingKeyCandidatesFromMessage(message: InboundMessage): BindingKey[] {
    const { channelId, conversationId, conversationType, sender } = message;
    const context = this.#callHook(
      'Stored channel context builder failed, using base context',
      () => this.#deps.getPlugin(channelId)?.security.buildStoredContextFromMessage?.(message),
    );
    return this.resolveBindingKeyCandidates(channelId, {
      channelPlatform: channelId,
      imConversationId: conversationId,
      conversationType,
      fromId: sender.id,
      ...(sender.staffId && { channelData: { senderStaffId: sender.staffId } }),
      ...context,
    });
  }

  #callHook<Result>(failure: string, hook: () => Result): Result | undefined {
    try {
      return hook();
    } catch (error) {
      this.#deps.log.warn(failure, { error: errorMessage(error) });
      return undefined;
    }
  }
}

function genericKey(
  conversationType: ConversationType,
  senderId: string,
  staffId: string | undefined,
  conversationId: string,
): BindingKey {
  return {
    bindingKey: computeBindingKey(conversationType, senderId, staffId, conversationId),
    kind: conversationType === 'group' ? 'conversationId' : 'staffId',
  };
}
