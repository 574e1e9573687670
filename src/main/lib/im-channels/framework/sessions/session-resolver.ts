import { errorMessage } from '#shared/errors.ts';
import { toTrimmedText } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ChannelPluginDefinition } from '../plugins/channel-plugin.ts';
import type { InboundMessage } from '../plugins/inbound-message.ts';
import type { AgentChatFacade, ResolvedImSession } from './agent-chat-facade.ts';

interface Deps {
  getPlugin: (channelId: string) => ChannelPluginDefinition | null;
  chats: Pick<AgentChatFacade, 'resolveImSession' | 'findActiveImChat'>;
  /** Returns whether the sender may continue the task that the conversation is bound to. */
  mayUseBoundTask: (message: InboundMessage) => boolean;
  log: CategoryLogger;
}

type ChannelData = ReturnType<NonNullable<ChannelPluginDefinition['buildChannelData']>>;

const defaultName = 'IM conversation';

/** Finds the chat in which a message of a channel is answered. */
export class SessionResolver {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Finds or creates the chat of the message's conversation. Messages of one conversation must come one by one. */
  resolveSession(message: InboundMessage): Promise<ResolvedImSession> {
    const { channelId, conversationId, conversationType, sender, messageId } = message;
    const channelData = buildInitialChannelData(message, this.#readChannelData(message));
    return this.#deps.chats.resolveImSession({
      channelId,
      conversationId,
      conversationType,
      chatName: this.buildChatName(message),
      isNameKnown: isNameKnown(message),
      sender,
      sourceMessageId: messageId,
      matchesStoredConversationId: this.#matcherOf(message),
      initialChannelData: channelData,
      channelDataPatch: channelData,
      refreshSourceMessageId: channelData !== undefined,
      mayUseBoundTask: () => this.#deps.mayUseBoundTask(message),
      ...(channelId === 'wecom' && {
        legacyWecom: {
          accountId: toTrimmedText(message.replyContext?.accountId),
          userId: sender.id,
        },
      }),
    });
  }

  findChat(message: InboundMessage): ReturnType<AgentChatFacade['findActiveImChat']> {
    const { channelId, conversationId } = message;
    const matchesConversationId = this.#matcherOf(message);
    return this.#deps.chats.findActiveImChat({ channelId, conversationId, matchesConversationId });
  }

  buildChatName(message: InboundMessage): string {
    const { channelId, conversationType, conversationName, sender } = message;
    try {
      const name = this.#deps.getPlugin(channelId)?.conversation?.formatChatName?.(message);
      if (name) return name;
    } catch (error) {
      const fields = { channelId, error: errorMessage(error) };
      this.#deps.log.warn('formatChatName hook failed, using fallback', fields);
    }
    return (conversationType === 'group' && conversationName) || sender.name || defaultName;
  }

  #matcherOf(message: InboundMessage): ((storedId: string) => boolean) | undefined {
    const { conversation } = this.#deps.getPlugin(message.channelId) ?? {};
    if (!conversation?.matchesStoredConversationId) return undefined;
    return (storedId) => conversation.matchesStoredConversationId!(message, storedId);
  }

  #readChannelData(message: InboundMessage): ChannelData {
    const { channelId, messageId } = message;
    const { getPlugin, log } = this.#deps;
    try {
      const data = getPlugin(channelId)?.buildChannelData?.(message);
      if (!data && channelId === 'msteams') {
        const reason = 'Teams inbound message missing reply context, skipping ChatExt refresh';
        log.warn(reason, { messageId });
      }
      return data;
    } catch (error) {
      log.warn('Channel data hook failed, using generic data', {
        channelId,
        error: errorMessage(error),
      });
      return undefined;
    }
  }
}

/** Where the sender's name cannot be looked up, the plugins give an id or its end. */
function isNameKnown({ conversationType, conversationName, sender }: InboundMessage): boolean {
  return conversationType === 'group'
    ? Boolean(conversationName)
    : !sender.id.endsWith(sender.name);
}

/** Returns what a chat has to keep in order to reach the conversation again. */
export function buildInitialChannelData(
  { channelId, sender, replyContext = {} }: InboundMessage,
  pluginData: ChannelData,
): Record<string, unknown> | undefined {
  if (pluginData) return { [pluginData.key]: pluginData.data };
  const { accountId, openKfId, contextToken, robotCode } = replyContext;
  if (channelId === 'msteams') return undefined;
  if (channelId === 'wecom') return withoutGaps({ accountId, openKfId });
  if (channelId === 'weixin') return withoutGaps({ contextToken });
  const { staffId: senderStaffId, name: senderNick } = sender;
  return withoutGaps({ senderStaffId, senderNick, robotCode });
}

function withoutGaps(data: Record<string, unknown>): Record<string, unknown> | undefined {
  const given = Object.entries(data).filter(([, value]) => value !== undefined && value !== '');
  return given.length > 0 ? Object.fromEntries(given) : undefined;
}
