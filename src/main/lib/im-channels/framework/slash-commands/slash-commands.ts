import { t } from '#main/lib/desktop/language.ts';
import { shortId } from '#shared/bound-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getTypedText } from '../plugins/inbound-envelope.ts';
import type { QuickReplies } from '../runtime/quick-replies.ts';
import type { InboundMessage } from '../plugins/inbound-message.ts';
import type { AgentChatFacade } from '../sessions/agent-chat-facade.ts';
import type { broadcastChannelUiEvent } from '../sessions/channel-ui-events.ts';
import type { ImChatEntry } from '../sessions/im-chat-repository.ts';
import type { SessionResolver } from '../sessions/session-resolver.ts';
import type { BindCommands } from './bind-commands.ts';
import {
  handleSkillCommand,
  handleSkillTrigger,
  type ListedSkill,
  nameCommand,
  type Reply,
} from './skill-commands.ts';

export type NewConversation =
  | { success: true; subChatId: string }
  | { success: false; error: string };

interface Deps {
  sessions: Pick<SessionResolver, 'findChat'>;
  chats: Pick<AgentChatFacade, 'findBoundTask'>;
  /** Opens a new conversation in the chat. */
  createSubChat: (chatId: string) => Promise<NewConversation>;
  /** Returns whether the sender may continue the task that the conversation is bound to. */
  mayUseBoundTask: (message: InboundMessage) => boolean;
  listSkills: () => Promise<readonly ListedSkill[]>;
  isOwner: (message: InboundMessage) => boolean;
  bindCommands: BindCommands;
  broadcast: typeof broadcastChannelUiEvent;
  quickReplies: Pick<QuickReplies, 'sendChannelQuickReply'>;
  log: CategoryLogger;
}

/** "/new" and "/unbind" with a text behind them are messages, so that nobody's words are lost. */
const command = /^\/(?:(new|unbind)|(skill|bind)(?:\s+([^]*))?)$/i;

/** Runs the commands that people send in place of a message to the agent. */
export class SlashCommands {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns false if the message, which a command may have rewritten, is for the agent. */
  async run(message: InboundMessage): Promise<boolean> {
    const typed = getTypedText(message);
    const [, plain, withArgument, argument = ''] = command.exec(typed) ?? [];
    const name = (plain ?? withArgument)?.toLowerCase();
    if (!name) return false;
    const { isOwner, bindCommands, quickReplies, log } = this.#deps;
    // Guests learn only of what their agent can use.
    const listSkills = async (): Promise<readonly ListedSkill[]> =>
      (await this.#deps.listSkills()).filter(
        ({ status }) => status === 'enabled' || isOwner(message),
      );
    const reply: Reply = (text) => quickReplies.sendChannelQuickReply(message, text);
    const request = argument.trim();
    switch (name) {
      case 'new':
        return this.handleNewCommand(message, reply);
      case 'skill': {
        if (!request) return handleSkillCommand(message, reply, { listSkills, log });
        const quote = message.content.text.replace(typed, '').trim();
        const full = [request, quote].filter(Boolean).join('\n\n');
        return handleSkillTrigger(message, full, reply, { listSkills, log });
      }
      case 'bind':
        return request
          ? bindCommands.handleBindCommand(message, Number(request), reply)
          : bindCommands.handleBindListCommand(message, reply);
      default:
        return bindCommands.handleUnbindCommand(message, reply);
    }
  }

  /** Answers "/new" by a new conversation in the chat, which does not know the earlier ones. */
  async handleNewCommand(message: InboundMessage, reply: Reply): Promise<true> {
    await this.#answerFailure(reply, async () => {
      const { sessions, chats, mayUseBoundTask } = this.#deps;
      const chat = sessions.findChat(message);
      if (!chat) await reply(t('channels.slash.new.alreadyNew'));
      else if (chats.findBoundTask(chat) && mayUseBoundTask(message))
        await reply(
          t('channels.slash.new.boundUnsupported', { command: nameCommand(message, 'unbind') }),
        );
      else {
        await reply(t('channels.slash.new.creating'));
        await this.#createConversation(chat, 'New session created via /new command');
      }
    });
    return true;
  }

  /** Opens a new conversation for a button or menu of the platform. */
  async handleNewSessionCommand(message: InboundMessage): Promise<void> {
    const reply: Reply = (text) => this.#deps.quickReplies.sendChannelQuickReply(message, text);
    await this.#answerFailure(reply, async () => {
      const chat = this.#deps.sessions.findChat(message);
      if (!chat) await reply(t('channels.slash.new.alreadyNew'));
      else await this.#createConversation(chat, 'New session created via new command');
    });
  }

  async #createConversation({ id, name, ext }: ImChatEntry, success: string): Promise<void> {
    const { createSubChat, broadcast, log } = this.#deps;
    const created = await createSubChat(id);
    if (!created.success) throw new Error(created.error);
    const { subChatId } = created;
    log.info(success, { chat: shortId(id), subChat: shortId(subChatId) });
    broadcast('im-channels:session-created', {
      chatId: id,
      subChatId,
      chatName: name ?? '',
      source: 'im',
      channelId: ext.channelPlatform ?? '',
    });
  }

  async #answerFailure(reply: Reply, run: () => Promise<void>): Promise<void> {
    try {
      await run();
    } catch (error) {
      const reason = errorMessage(error);
      this.#deps.log.error('Failed to handle /new command', { error: reason });
      await reply(t('channels.slash.new.failed', { error: reason }));
    }
  }
}
