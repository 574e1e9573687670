import type { ChatCreation } from '#main/lib/chat-sessions/lifecycle/chat-creation.ts';
import { ChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import { migrateSubChatOnDemand } from '#main/lib/data/messages/legacy-messages.ts';
import { appendMessage } from '#main/lib/data/messages/message-writes.ts';
import { shortId } from '#shared/bound-logger.ts';
import type { ConversationType } from '#shared/im-channels/channels.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { DEFAULT_SESSION_NAMESPACE } from '#shared/profile/mode-entry.ts';
import type { InboundSender } from '../plugins/inbound-message.ts';
import type { broadcastChannelUiEvent } from './channel-ui-events.ts';
import { imChatFields, type ImChatSession, toStoredContext } from './im-chat.ts';
import type {
  ChatExecutionEntry,
  ImChatEntry,
  SqliteImChatSessionRepository,
} from './im-chat-repository.ts';

interface Deps {
  repository: SqliteImChatSessionRepository;
  creation: Pick<ChatCreation, 'createChat' | 'createSubChat'>;
  broadcast: typeof broadcastChannelUiEvent;
  announceMessages: (subChatId: string) => void;
  log: CategoryLogger;
}

/** What a message says about its conversation. */
export interface ImSessionRequest {
  channelId: string;
  conversationId: string;
  conversationType: ConversationType;
  chatName: string;
  /** False if the platform did not tell the name at the moment, and an id or whoever writes stands for it. */
  isNameKnown: boolean;
  sender: InboundSender;
  sourceMessageId: string;
  /** Recognises the conversation under another stored id, on platforms whose ids change. */
  matchesStoredConversationId?: (storedId: string) => boolean;
  initialChannelData?: Record<string, unknown>;
  channelDataPatch?: Record<string, unknown>;
  refreshSourceMessageId: boolean;
  /** Returns whether the sender may continue a bound task. The user can withdraw that after the binding. */
  mayUseBoundTask: () => boolean;
  legacyWecom?: { accountId: string; userId: string };
}

/** The conversation in which a message is answered. */
export interface ResolvedImSession {
  /** The channel's chat. */
  imChatId: string;
  /** The chat in which the turn runs: the channel's chat, or the task that it is bound to. */
  chatId: string;
  subChatId: string;
}

type ChatMetadata = Pick<
  ImSessionRequest,
  'chatName' | 'isNameKnown' | 'channelDataPatch' | 'refreshSourceMessageId' | 'sourceMessageId'
>;

type Unbinding =
  | { success: false }
  | { success: true; alreadyUnbound: true }
  | { success: true; taskChatId: string; taskName: string; imChat: ImChatSession };

export interface ImBinding {
  taskChatId: string;
  imChatId: string;
  channelId: string;
  conversationId: string;
}

/** Connects the conversations of the channels with their chats. */
export class AgentChatFacade {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Finds or creates the chat of a conversation. Calls for the same conversation must not overlap. The message itself
   * is stored with its turn's input.
   */
  async resolveImSession(request: ImSessionRequest): Promise<ResolvedImSession> {
    const { repository, creation } = this.#deps;
    const { channelId, conversationId, matchesStoredConversationId, chatName } = request;
    const known = this.findActiveImChat({
      channelId,
      conversationId,
      matchesConversationId: matchesStoredConversationId,
    });
    if (!known) return this.#createChat(request);
    const chat = this.syncExistingChatMetadata(known, request);
    const task = this.findBoundTask(chat);
    if (task?.latestSubChatId && request.mayUseBoundTask()) {
      return { imChatId: chat.id, chatId: task.id, subChatId: task.latestSubChatId };
    }
    const { latestSubChatId } = repository.getChatExecutionById(chat.id) ?? {};
    const subChatId =
      latestSubChatId ?? (await creation.createSubChat({ chatId: chat.id, name: chatName })).id;
    return { imChatId: chat.id, chatId: chat.id, subChatId };
  }

  findActiveImChat(conversation: {
    channelId: string;
    conversationId: string;
    matchesConversationId?: (storedId: string) => boolean;
  }): ImChatEntry | undefined {
    const { channelId, conversationId, matchesConversationId } = conversation;
    const { repository } = this.#deps;
    const known = repository.findActiveImChat(channelId, conversationId);
    // A channel can have thousands of chats, so they are only searched if the platform has a rule of its own.
    if (known || !matchesConversationId) return known;
    return repository
      .listActiveImChats(channelId)
      .find(({ ext }) => matchesConversationId(ext.imConversationId ?? ''));
  }

  /** Returns the task that answers in the chat's conversation. A binding has no effect while the task is gone. */
  findBoundTask({ ext }: ImChatEntry): ChatExecutionEntry | undefined {
    const task = ext.boundToChatId && this.#deps.repository.getChatExecutionById(ext.boundToChatId);
    return task && isBindableTask(task) ? task : undefined;
  }

  /** Brings a chat's name and platform data up to date and returns the chat as it is then. */
  syncExistingChatMetadata(chat: ImChatEntry, update: ChatMetadata): ImChatEntry {
    const { repository, broadcast, log } = this.#deps;
    const { chatName, isNameKnown, channelDataPatch = {} } = update;
    const { refreshSourceMessageId, sourceMessageId } = update;
    let { name, ext } = chat;
    if (isNameKnown && !isNamedAfter(chat, chatName) && followsConversationName(chat)) {
      ext = { ...ext, subjectName: chatName };
      repository.updateImChat({ chatId: chat.id, name: chatName, ext });
      broadcast('im-channels:chat-renamed', { chatId: chat.id });
      log.info('Synced IM chat name', { from: name, to: chatName });
      name = chatName;
    }
    if (Object.keys(channelDataPatch).length > 0) {
      ext = {
        ...ext,
        channelData: { ...ext.channelData, ...channelDataPatch },
        ...(refreshSourceMessageId && { imSourceMessageId: sourceMessageId }),
      };
      repository.updateImChat({ chatId: chat.id, ext });
      log.debug('Refreshed IM channel data', { chat: shortId(chat.id) });
    }
    return { ...chat, name, ext };
  }

  getImChatSession(imChatId: string): ImChatSession | null {
    const chat = this.#deps.repository.getImChatById(imChatId);
    return chat && toSession(chat);
  }

  getChatExecutionTarget(chatId: string): ChatExecutionEntry | null {
    return this.#deps.repository.getChatExecutionById(chatId);
  }

  /** Lets a task answer in the chat's conversation. Returns false and changes nothing if one of them cannot. */
  bindImChat({ imChatId, taskChatId }: { imChatId: string; taskChatId: string }): boolean {
    const { repository } = this.#deps;
    const chat = repository.getImChatById(imChatId);
    if (!chat || chat.archivedAt) return false;
    if (!isBindableTask(repository.getChatExecutionById(taskChatId))) return false;
    const boundAt = new Date().toISOString();
    const ext = { ...chat.ext, boundToChatId: taskChatId, boundAt };
    repository.updateImChat({ chatId: imChatId, ext });
    return true;
  }

  unbindImChat(imChatId: string): Unbinding {
    const { repository } = this.#deps;
    const chat = repository.getImChatById(imChatId);
    if (!chat) return { success: false };
    const { boundToChatId: taskChatId, boundAt: _boundAt, ...ext } = chat.ext;
    if (!taskChatId) return { success: true, alreadyUnbound: true };
    repository.updateImChat({ chatId: imChatId, ext });
    const taskName = repository.getChatExecutionById(taskChatId)?.name ?? '';
    return { success: true, taskChatId, taskName, imChat: toSession({ ...chat, ext }) };
  }

  listActiveImBindings(): ImBinding[] {
    return this.#deps.repository.listActiveImChats().flatMap((chat) => {
      const { chatId: imChatId, channelId, conversationId, boundToChatId } = toSession(chat);
      return boundToChatId
        ? [{ taskChatId: boundToChatId, imChatId, channelId, conversationId }]
        : [];
    });
  }

  /** Tells the desktop user, in the conversation itself, what did not reach the chat platform. */
  appendImDeliveryNotice(notice: { subChatId: string; text: string; channelId: string }): void {
    const { subChatId, text, channelId } = notice;
    const chatId = getSubChatById(subChatId)?.chatId;
    if (chatId === undefined) {
      const fields = { subChat: shortId(subChatId) };
      this.#deps.log.warn('Cannot append IM delivery notice: subchat not found', fields);
      return;
    }
    migrateSubChatOnDemand(subChatId);
    appendMessage({
      chatId,
      subChatId,
      message: {
        id: createRecordId(),
        role: 'assistant',
        parts: [{ type: 'text', text }],
        metadata: { source: 'channel', channelId },
      },
    });
    this.#deps.announceMessages(subChatId);
  }

  async #createChat(request: ImSessionRequest): Promise<ResolvedImSession> {
    const { channelId, conversationId, conversationType, chatName: name, sender } = request;
    const fields = new ChatFields().setAll(imChatFields, {
      channelPlatform: channelId,
      imConversationId: conversationId,
      conversationType,
      fromId: sender.id,
      subjectName: name,
      channelData: request.initialChannelData,
      imSourceMessageId: request.sourceMessageId,
    });
    const created = await this.#deps.creation.createChat(
      { chatType: 'im', name, prompt: name, fields, legacyWecom: request.legacyWecom },
      { sessionNamespace: DEFAULT_SESSION_NAMESPACE },
    );
    return { imChatId: created.chatId, chatId: created.chatId, subChatId: created.subChatId };
  }
}

/** The name of a thread's chat goes on with the topic, which only its first message tells. */
function isNamedAfter({ name }: ImChatEntry, chatName: string): boolean {
  return name === chatName || name?.startsWith(`${chatName}: `) === true;
}

/** A chat that the user has renamed keeps its name. */
function followsConversationName({ name, ext }: ImChatEntry): boolean {
  return ext.nameLockedByUser !== true && (!name || name === ext.subjectName);
}

export function isBindableTask(task: ChatExecutionEntry | null): task is ChatExecutionEntry {
  return task !== null && !task.archivedAt && !task.deletedAt && task.chatType !== 'im';
}

function toSession({ id, name, ext, archivedAt }: ImChatEntry): ImChatSession {
  return {
    chatId: id,
    name,
    channelId: ext.channelPlatform ?? '',
    conversationId: ext.imConversationId ?? '',
    conversationType: ext.conversationType ?? 'direct',
    archived: archivedAt !== null,
    boundToChatId: ext.boundToChatId ?? null,
    storedContext: toStoredContext(ext),
  };
}
