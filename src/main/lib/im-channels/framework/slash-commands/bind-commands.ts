import { t } from '#main/lib/desktop/language.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { InboundMessage } from '../plugins/inbound-message.ts';
import type { AgentChatFacade, ResolvedImSession } from '../sessions/agent-chat-facade.ts';
import type { BindingRegistry } from '../sessions/binding-registry.ts';
import type { ImBindings } from '../sessions/im-bindings.ts';
import type {
  BindableChat,
  SqliteImChatSessionRepository,
} from '../sessions/im-chat-repository.ts';
import type { SessionResolver } from '../sessions/session-resolver.ts';
import { formatRelativeTime } from './relative-time.ts';
import { nameCommand, type Reply } from './skill-commands.ts';

interface Deps {
  sessions: Pick<SessionResolver, 'findChat' | 'resolveSession'>;
  chats: Pick<AgentChatFacade, 'findBoundTask'>;
  repository: Pick<SqliteImChatSessionRepository, 'listBindableChats'>;
  bindings: Pick<BindingRegistry, 'isTaskBound'>;
  imBindings: Pick<ImBindings, 'bind' | 'performUnbind'>;
  /** Returns whether the sender is the signed-in user. Nobody else may see the tasks or bind a conversation. */
  isOwner: (message: InboundMessage) => boolean;
  log: CategoryLogger;
}

const maxListed = 20;

/** Connects conversations with the user's tasks by command. */
export class BindCommands {
  readonly #deps: Deps;
  /** The tasks as each conversation last saw them. Their order changes while the user works. */
  readonly #listed = new Map<string, readonly BindableChat[]>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Answers "/bind" with the tasks and their numbers. */
  async handleBindListCommand(message: InboundMessage, reply: Reply): Promise<true> {
    try {
      await reply(this.#describeTasks(message));
    } catch (error) {
      this.#deps.log.error('Failed to handle /bind list command', { error: errorMessage(error) });
      await reply(t('channels.slash.bind.listFailed'));
    }
    return true;
  }

  /** Connects the conversation with the task of this number. */
  async handleBindCommand(message: InboundMessage, number: number, reply: Reply): Promise<true> {
    try {
      await reply(await this.#bind(message, number));
    } catch (error) {
      this.#deps.log.error('Failed to handle /bind command', { error: errorMessage(error) });
      await reply(t('channels.slash.bind.failed'));
    }
    return true;
  }

  async handleUnbindCommand(message: InboundMessage, reply: Reply): Promise<true> {
    const { sessions, imBindings, isOwner, log } = this.#deps;
    try {
      if (!isOwner(message)) {
        await reply(t('channels.slash.bind.onlyOwner'));
        return true;
      }
      const chat = sessions.findChat(message);
      const isBound = chat && !imBindings.performUnbind(chat.id).alreadyUnbound;
      if (!isBound) await reply(t('channels.slash.unbind.notBound'));
    } catch (error) {
      log.error('Failed to handle /unbind command', { error: errorMessage(error) });
      await reply(t('channels.slash.unbind.failed'));
    }
    return true;
  }

  /** Forgets the lists, which belong to the identity that leaves. */
  clear(): void {
    this.#listed.clear();
  }

  #describeTasks(message: InboundMessage): string {
    const { repository, bindings, isOwner } = this.#deps;
    if (!isOwner(message)) return t('channels.slash.bind.onlyOwner');
    const bound = this.#describeBinding(message);
    if (bound) return bound;
    const tasks = repository.listBindableChats(maxListed);
    this.#listed.set(conversationKey(message), tasks);
    if (tasks.length === 0) return t('channels.slash.bind.empty');
    const lines = tasks.map(({ id, name, chatType, updatedAt }, index) => {
      const icon = chatType === 'coding' ? '💻' : '📋';
      const age = updatedAt ? formatRelativeTime(updatedAt) : t('channels.slash.time.unknown');
      const mark = bindings.isTaskBound(id) ? `  ${t('channels.slash.bind.boundMark')}` : '';
      return `${index + 1}. ${icon} ${nameOf(name)}  (${age})${mark}`;
    });
    return [
      t('channels.slash.bind.listTitle'),
      '',
      ...lines,
      '',
      '---',
      t('channels.slash.bind.listHint', { command: nameCommand(message, 'bind') }),
    ].join('\n');
  }

  async #bind(message: InboundMessage, number: number): Promise<string> {
    const { repository, sessions, imBindings, isOwner } = this.#deps;
    if (!isOwner(message)) return t('channels.slash.bind.onlyOwner');
    const bound = this.#describeBinding(message);
    if (bound) return bound;
    const listed =
      this.#listed.get(conversationKey(message)) ?? repository.listBindableChats(maxListed);
    const task = listed[number - 1];
    const unknown = t('channels.slash.bind.unknownNumber', {
      command: nameCommand(message, 'bind'),
    });
    if (!task) return unknown;
    const { imChatId }: ResolvedImSession = await sessions.resolveSession(message);
    if (!imBindings.bind(imChatId, task.id)) return unknown;
    const command = nameCommand(message, 'unbind');
    const done = t('channels.slash.bind.done', { name: nameOf(task.name), command });
    const isGroup = message.conversationType === 'group';
    return isGroup ? `${done}\n\n${t('channels.slash.bind.shared')}` : done;
  }

  #describeBinding(message: InboundMessage): string | undefined {
    const { sessions, chats } = this.#deps;
    const chat = sessions.findChat(message);
    const task = chat && chats.findBoundTask(chat);
    const command = nameCommand(message, 'unbind');
    return task && t('channels.slash.bind.alreadyBoundInfo', { name: nameOf(task.name), command });
  }
}

function nameOf(name: string | null | undefined): string {
  return name || t('channels.binding.untitledTask');
}

function conversationKey({ channelId, conversationId }: InboundMessage): string {
  return JSON.stringify([channelId, conversationId]);
}
