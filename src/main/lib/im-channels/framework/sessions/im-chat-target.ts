import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { t } from '#main/lib/desktop/language.ts';
import type { TextKey } from '#shared/locale/translate.ts';
import { CodedError } from '#shared/errors.ts';
import type { ReplyTarget } from '../plugins/reply-records.ts';
import type { ChannelAccess } from '../runtime/channel-manager.ts';
import type { AgentChatFacade } from './agent-chat-facade.ts';
import type { BindingRegistry } from './binding-registry.ts';
import { type ImChatSession, toReplyTarget } from './im-chat.ts';

interface Deps {
  channels: Pick<ChannelAccess, 'getPlugin' | 'getStatus'>;
  chats: Pick<AgentChatFacade, 'getImChatSession'>;
  bindings: Pick<BindingRegistry, 'getBinding' | 'isTaskBound'>;
}

interface BoundTarget {
  chat: ImChatSession;
  target: ReplyTarget;
}

/** Finds the conversation that a chat or task can send to. */
export class ImChatTargets {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getChatToolContext(chatId: string): { chatType: string; boundToIm: boolean } {
    const chat = getChatRow(chatId);
    if (!chat) throw new CodedError('MCP_CONVERSATION_UNAVAILABLE');
    const { chatType } = chat;
    return { chatType, boundToIm: chatType !== 'im' && this.#deps.bindings.isTaskBound(chatId) };
  }

  /**
   * Returns the conversation of a channel's chat and, if `allowBound` is set, also that of a bound task. Throws unless
   * the channel is connected.
   */
  resolveBoundImChatTarget(chatId: string, allowBound = false): BoundTarget {
    const { channels } = this.#deps;
    const chat = this.#findSession(chatId, allowBound);
    const isUsable = chat?.channelId && chat.conversationId && !chat.archived;
    if (!isUsable || (chat.boundToChatId && !allowBound)) {
      throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
    }
    if (channels.getStatus(chat.channelId) !== 'connected') {
      throw new CodedError('IDENTITY_CHANNEL_NOT_CONNECTED');
    }
    return { chat, target: toReplyTarget(chat, channels.getPlugin(chat.channelId)) };
  }

  /** Returns the name by which the user knows the conversation. */
  nameTarget(chatId: string): string {
    const { name, channelId, conversationId } = this.resolveBoundImChatTarget(chatId, true).chat;
    const label = `channels.${channelId}.label`;
    const platform = t.has(label) ? t(label as TextKey) : channelId;
    return `${name || conversationId} (${platform})`;
  }

  hasTarget(chatId: string): boolean {
    try {
      return Boolean(this.resolveBoundImChatTarget(chatId, true));
    } catch {
      return false;
    }
  }

  #findSession(chatId: string, allowBound: boolean): ImChatSession | null {
    const { chats, bindings } = this.#deps;
    const own = chats.getImChatSession(chatId);
    if (own || !allowBound) return own;
    const { imChatId } = bindings.getBinding(chatId) ?? {};
    const bound = imChatId ? chats.getImChatSession(imChatId) : null;
    return bound?.boundToChatId === chatId ? bound : null;
  }
}
