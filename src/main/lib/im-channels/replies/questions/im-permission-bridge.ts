import { randomUUID } from 'node:crypto';
import { t } from '#main/lib/desktop/language.ts';
import { shortId } from '#shared/bound-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { PermissionAction } from '#shared/im-channels/channels.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { writePermission } from '../../framework/platform-adapter/convert-presentation.ts';
import {
  createFinalMessageRequest,
  createPermissionFinalMessageRequest,
  toMarkdown,
} from '../../framework/platform-adapter/message-requests.ts';
import type { CardPress } from '../../framework/plugins/channel-plugin.ts';
import type { InboundMessage } from '../../framework/plugins/inbound-message.ts';
import type { ReplyChannels } from '../channel-access.ts';
import {
  clearPermissionCardDeliveries,
  findPermissionCardDelivery,
  forgetPermissionCardDelivery,
} from '../../framework/platform-adapter/permission-card-deliveries.ts';
import type { ReplyDelivery } from '../reply-delivery.ts';
import type { ReplyWatch } from '../reply-watch.ts';
import { readDecision } from './answer-words.ts';
import {
  type AskedConversation,
  type GivenAnswer,
  isAddressed,
  keyOf,
  mayAnswer,
  type PermissionRequest,
  repliesToOther,
} from './asked-conversation.ts';

interface AnswerOptions {
  /** Messages that do not count as an answer go on as usual. By default, all of them count. */
  isAnswer?: (text: string) => boolean;
  /** Whether the answer can hold files. Otherwise a message with files goes on as usual, even if it answers. */
  takesFiles?: boolean;
}

interface Interceptor extends AnswerOptions {
  conversation: AskedConversation;
  /** Undefined while the question is on its way. What somebody writes then was meant for the one before it. */
  askedAt?: number;
  /** Sends the question. A card is sent only once. */
  ask?: () => Promise<void>;
  resolve: (answer: GivenAnswer | undefined) => void;
}

interface CardWaiter {
  request: PermissionRequest;
  resolve: (action: PermissionAction | undefined) => void;
}

interface Deps {
  channels: Pick<ReplyChannels, 'getPlugin' | 'runWithChannelContext'>;
  delivery: Pick<ReplyDelivery, 'sendReliably'>;
  /** Returns whether the conversation's turn still waits for an answer. */
  hasPendingRequest: (subChatId: string) => boolean;
  /** Returns how a request was decided, if somebody has decided it. */
  getRecentResolution: (toolUseId: string) => { approved: boolean } | undefined;
  /** Nobody has read a question that has stood for less. */
  readingTimeMs: number;
  log: CategoryLogger;
}

/** Asks the user in the conversation from which a turn came, and takes the answer back. */
export class ImPermissionBridge {
  readonly #deps: Deps;
  /** By conversation, which therefore never has two open questions. */
  readonly #interceptors = new Map<string, Interceptor>();
  readonly #cardWaiters = new Set<CardWaiter>();
  /** The least time between a message's timestamp and its arrival, by channel. The difference of the clocks is part of it. */
  readonly #lags = new Map<string, number>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Asks for a permission. Resolves with the answer, or with undefined if it is given elsewhere. */
  async handlePermissionChunk(request: PermissionRequest): Promise<GivenAnswer | undefined> {
    const { channels, log } = this.#deps;
    const { channelId, instruction } = request;
    log.info('Handling permission request for IM', {
      subChat: shortId(request.subChatId),
      toolUse: shortId(request.toolUseId),
      channelId,
    });
    const { semanticCards = [], markdown: isMarkdown = false } =
      channels.getPlugin(channelId)?.message.capabilities.content ?? {};
    if (semanticCards.includes('permission')) {
      const answer = await this.#askWithCard(request);
      if (answer !== 'undelivered') return answer;
    }
    const text = writePermission(request, isMarkdown);
    if (text !== undefined) {
      return this.askText(request, `${text}\n\n${instruction}`, { isMarkdown });
    }
    await this.sendMessage(request, t('channels.permission.inWindow'));
    return undefined;
  }

  /** Sends a question and resolves with the next message of the person who may answer, or with undefined. */
  async askText(
    conversation: AskedConversation,
    text: string,
    { isMarkdown, ...options }: Pick<AnswerOptions, 'takesFiles'> & { isMarkdown?: boolean } = {},
  ): Promise<GivenAnswer | undefined> {
    const key = keyOf(conversation);
    const isOpen = (): boolean => this.#interceptors.get(key)?.conversation === conversation;
    const isGroup = conversation.conversationType === 'group';
    const hint = isGroup ? `\n\n${t('channels.question.mentionAgent')}` : '';
    const ask = async (): Promise<void> => {
      const isSent = await this.sendMessage(conversation, text + hint, isOpen, isMarkdown);
      if (!isSent) this.#withdraw(conversation);
      else if (isOpen()) this.#interceptors.get(key)!.askedAt = Date.now();
    };
    const answer = this.#intercept(conversation, { ...options, ask });
    await ask();
    return answer;
  }

  /**
   * Notes the answer of a conversation with the agent. Below it, a "yes" is no longer meant for the question of another one
   * in the same place, such as the one before "/new". That is asked again, and a card takes only presses from now on.
   */
  noteAnswer({ subChatId, target }: Pick<ReplyWatch, 'subChatId' | 'target'>): void {
    const interceptor = this.#interceptors.get(keyOf(target));
    if (!interceptor || interceptor.conversation.subChatId === subChatId) return;
    interceptor.askedAt = undefined;
    void interceptor.ask?.();
  }

  /** Returns whether the message was an answer to a question, and holds nothing else for the agent. */
  tryIntercept(message: InboundMessage): boolean {
    const { channelId, conversationId, sender, content, ownText = content.text } = message;
    const now = Date.now();
    const lag = now - message.timestamp;
    // Platforms deliver a message again after minutes or hours if this computer was not there.
    const delay = Math.max(0, lag - (this.#lags.get(channelId) ?? lag));
    this.#lags.set(channelId, lag - delay);
    const key = keyOf({ channelId, conversationId });
    const interceptor = this.#interceptors.get(key);
    if (interceptor?.askedAt === undefined) return false;
    const { conversation, askedAt, isAnswer, takesFiles, resolve } = interceptor;
    const text = ownText.trim();
    const hasMore = !takesFiles && (content.media ?? []).length > 0;
    if (!isAddressed(message) || !mayAnswer(conversation, [sender.id, sender.staffId]))
      return false;
    if (isAnswer?.(text) === false || (hasMore && text === '')) return false;
    const isAllowed = readDecision(text) === 'allow';
    const card = findPermissionCardDelivery(channelId, conversation.toolUseId);
    if (isAllowed && repliesToOther(message, conversation, card)) return false;
    const { log, hasPendingRequest, readingTimeMs } = this.#deps;
    // It was meant for an earlier question, or for something that the agent has written before this one.
    const isEarlier = now - askedAt < readingTimeMs || now - delay < askedAt;
    if (isEarlier && isAllowed) {
      // After a change of the clock, only one answer is refused.
      this.#lags.set(channelId, lag);
      void this.sendMessage(conversation, t('channels.permission.tooSoon'));
      return !hasMore;
    }
    this.#interceptors.delete(key);
    if (!hasPendingRequest(conversation.subChatId)) {
      log.info('All pending requests resolved (likely from UI), removing interceptor');
      resolve(undefined);
      return false;
    }
    log.info('Intercepted inbound message for permission reply', { textLength: text.length });
    resolve({ text, message });
    return !hasMore;
  }

  /** Returns whether a question was waiting for this press, and this person may answer it. */
  handleCardCallback(channelId: string, { cardId, action, userId }: CardPress): boolean {
    const waiter = Array.from(this.#cardWaiters).find(({ request }) => {
      if (request.channelId !== channelId) return false;
      const card = findPermissionCardDelivery(channelId, request.toolUseId);
      return [request.toolUseId, card?.outTrackId, card?.activityId].includes(cardId);
    });
    if (!waiter || !mayAnswer(waiter.request, [userId])) return false;
    this.#cardWaiters.delete(waiter);
    // The platform shows the result itself.
    forgetPermissionCardDelivery(channelId, waiter.request.toolUseId);
    waiter.resolve(action);
    return true;
  }

  /** Withdraws the questions of a conversation, or only that about one request. */
  clearMatchingInteractions(subChatId: string, toolUseId?: string): void {
    const isMatching = (asked: AskedConversation): boolean =>
      asked.subChatId === subChatId && (!toolUseId || asked.toolUseId === toolUseId);
    for (const { conversation } of Array.from(this.#interceptors.values())) {
      if (!isMatching(conversation)) continue;
      this.#withdraw(conversation);
      this.#deps.log.info('Interceptor cleared for runtime interaction');
    }
    for (const waiter of Array.from(this.#cardWaiters)) {
      if (!isMatching(waiter.request)) continue;
      this.#cardWaiters.delete(waiter);
      this.#deps.log.info('Card waiter cleared for runtime interaction');
      void this.#settleCard(waiter.request);
      waiter.resolve(undefined);
    }
  }

  clearInterceptors(subChatId: string): void {
    for (const { conversation } of Array.from(this.#interceptors.values())) {
      if (conversation.subChatId === subChatId) this.#withdraw(conversation);
    }
  }

  invalidateForIdentitySwitch(): void {
    const pending = [...this.#interceptors.values(), ...this.#cardWaiters];
    this.#interceptors.clear();
    this.#cardWaiters.clear();
    clearPermissionCardDeliveries();
    for (const { resolve } of pending) resolve(undefined);
  }

  /** Returns whether the message was sent. Never throws. After a failure, only a wanted message is sent again. */
  async sendMessage(
    { channelId, conversationId, conversationType, replyContext }: AskedConversation,
    text: string,
    isWanted = (): boolean => true,
    isMarkdown = false,
  ): Promise<boolean> {
    const { channels, delivery, log } = this.#deps;
    const plugin = channels.getPlugin(channelId);
    if (!plugin) {
      log.warn('Channel plugin not found for permission message', { channelId });
      return false;
    }
    const id = randomUUID();
    const request = createFinalMessageRequest({
      channelId,
      conversationId,
      conversationType,
      replyContext,
      presentation: isMarkdown ? toMarkdown(text) : { kind: 'text', text },
      logicalMessageId: id,
      idempotencyKey: id,
      deliveryHints: { purpose: 'system' },
    });
    const { status, error } = await delivery.sendReliably(request, isWanted);
    if (status !== 'failed') return true;
    log.error('Permission message delivery failed', { channelId, error: error?.message });
    return false;
  }

  /** A press and a clear word both answer. Any other message goes on as usual. */
  async #askWithCard(request: PermissionRequest): Promise<GivenAnswer | 'undelivered' | undefined> {
    const { toolUseId: requestId, channelId } = request;
    let waiter: CardWaiter | undefined;
    const pressed = new Promise<GivenAnswer | undefined>((resolve) => {
      waiter = { request, resolve: (action) => resolve(action && { text: action }) };
      this.#cardWaiters.add(waiter);
    });
    const { delivery } = this.#deps;
    const { status } = await delivery.sendReliably(
      createPermissionFinalMessageRequest({ ...request, requestId }),
      () => this.#cardWaiters.has(waiter!),
    );
    if (status === 'failed' || !findPermissionCardDelivery(channelId, requestId)) {
      return this.#cardWaiters.delete(waiter!) ? 'undelivered' : pressed;
    }
    if (!this.#cardWaiters.has(waiter!)) {
      // The request was settled while the card was on its way.
      void this.#settleCard(request);
      return pressed;
    }
    const typed = this.#intercept(request, {
      askedAt: Date.now(),
      isAnswer: (text) => readDecision(text) !== undefined,
    });
    const answer = await Promise.race([pressed, typed]);
    this.#withdraw(request);
    if (this.#cardWaiters.delete(waiter!)) void this.#settleCard(request, answer?.text);
    return answer;
  }

  #intercept(
    conversation: AskedConversation,
    options: Omit<Interceptor, 'conversation' | 'resolve'>,
  ): Promise<GivenAnswer | undefined> {
    const key = keyOf(conversation);
    this.#interceptors.get(key)?.resolve(undefined);
    return new Promise((resolve) => {
      this.#interceptors.set(key, { ...options, conversation, resolve });
    });
  }

  #withdraw(conversation: AskedConversation): void {
    const key = keyOf(conversation);
    const interceptor = this.#interceptors.get(key);
    if (interceptor?.conversation !== conversation) return;
    this.#interceptors.delete(key);
    interceptor.resolve(undefined);
  }

  /** Shows on the card how the request was decided. `answer` is what the user has typed. */
  async #settleCard({ toolUseId, channelId }: PermissionRequest, answer = ''): Promise<void> {
    const card = findPermissionCardDelivery(channelId, toolUseId);
    if (!card) return;
    forgetPermissionCardDelivery(channelId, toolUseId);
    const { channels, getRecentResolution, log } = this.#deps;
    const resolution = getRecentResolution(toolUseId);
    const decided = resolution && (resolution.approved ? 'allow' : 'deny');
    try {
      const adapter = channels.getPlugin(channelId)?.message.adapter;
      await channels.runWithChannelContext(channelId, () =>
        adapter?.updatePermissionCard?.(card, readDecision(answer) ?? decided ?? 'expired'),
      );
    } catch (error) {
      const data = { card: shortId(card.outTrackId), error: errorMessage(error) };
      log.warn('Failed to update permission card on clear', data);
    }
  }
}
