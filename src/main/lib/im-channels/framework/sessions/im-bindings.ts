import { t } from '#main/lib/desktop/language.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { shortId } from '#shared/bound-logger.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { QuickReplies } from '../runtime/quick-replies.ts';
import type { ChannelPluginDefinition } from '../plugins/channel-plugin.ts';
import type { AgentChatFacade } from './agent-chat-facade.ts';
import type { BindingRegistry } from './binding-registry.ts';
import type { broadcastChannelUiEvent } from './channel-ui-events.ts';
import { toReplyTarget } from './im-chat.ts';

interface Deps {
  chats: AgentChatFacade;
  bindings: BindingRegistry;
  getPlugin: (channelId: string) => ChannelPluginDefinition | null;
  quickReplies: Pick<QuickReplies, 'send'>;
  broadcast: typeof broadcastChannelUiEvent;
  log: CategoryLogger;
}

interface UnbindResult {
  success: boolean;
  alreadyUnbound: boolean;
}

/** Connects conversations with tasks and disconnects them, and tells everybody concerned. */
export class ImBindings {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Lets a task answer in the chat's conversation. A task answers in one conversation at a time. */
  bind(imChatId: string, taskChatId: string): boolean {
    const { chats, bindings, broadcast } = this.#deps;
    const { imChatId: previous } = bindings.getBinding(taskChatId) ?? {};
    const chat = chats.getImChatSession(imChatId);
    if (!chat || !chats.bindImChat({ imChatId, taskChatId })) return false;
    if (previous && previous !== imChatId) this.performUnbind(previous);
    const { channelId, conversationId } = chat;
    bindings.addBinding(taskChatId, { imChatId, channelId, conversationId });
    const boundToChatName = chats.getChatExecutionTarget(taskChatId)?.name ?? null;
    broadcast('im-channels:binding-changed', {
      imChatId,
      boundToChatId: taskChatId,
      boundToChatName,
    });
    return true;
  }

  /** Disconnects a chat that the desktop user has chosen. Throws unless it is a chat of a channel. */
  unbindImChat(chatId: string): UnbindResult {
    const chat = getChatRow(chatId);
    if (!chat) throw new CodedError('CHAT_NOT_FOUND', { message: 'Chat not found' });
    if (chat.chatType !== 'im') {
      throw new CodedError('IM_CHAT_REQUIRED', { message: 'Only IM chats can be unbound' });
    }
    const result = this.performUnbind(chatId);
    this.#deps.log.info('IM chat unbound by the desktop user', { chat: shortId(chatId) });
    return result;
  }

  /** Returns at once. The notice in the conversation is sent afterwards, as far as it can be. */
  performUnbind(imChatId: string): UnbindResult {
    const { chats, bindings, getPlugin, quickReplies, broadcast, log } = this.#deps;
    const result = chats.unbindImChat(imChatId);
    if (!result.success) return { success: false, alreadyUnbound: false };
    if ('alreadyUnbound' in result) return { success: true, alreadyUnbound: true };
    const { taskChatId, imChat } = result;
    bindings.removeBinding(taskChatId);
    broadcast('im-channels:binding-changed', {
      imChatId,
      boundToChatId: null,
      boundToChatName: null,
    });
    const name = result.taskName || t('channels.binding.untitledTask');
    const target = toReplyTarget(imChat, getPlugin(imChat.channelId));
    void quickReplies.send(target, t('channels.binding.unbound', { name }));
    log.info('IM session unbound from task', {
      chat: shortId(imChatId),
      task: shortId(taskChatId),
    });
    return { success: true, alreadyUnbound: false };
  }
}
