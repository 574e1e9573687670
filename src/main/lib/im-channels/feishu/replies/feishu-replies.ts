import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  convertPresentation,
  describeToolStep,
  type ReplyMedia,
} from '../../framework/platform-adapter/convert-presentation.ts';
import { RecentResults } from '../../framework/platform-adapter/recent-results.ts';
import { toDeliveryOutcome } from '../../framework/platform-adapter/send-reply.ts';
import type { PermissionCard } from '../../framework/plugins/channel-plugin.ts';
import type {
  AutoReplyPresentation,
  DeliveryOutcome,
  FinalMessageRequest,
  LiveMessageRequest,
  PermissionPresentation,
  ToolProgressPresentation,
} from '../../framework/plugins/reply-records.ts';
import type { FeishuApi } from '../api/feishu-api.ts';
import type { FeishuMessages, FeishuSendResult, FeishuTarget } from '../api/messages.ts';
import type { TypingReactions } from '../api/typing-reactions.ts';
import { type FeishuCardController, UncertainCardError } from '../cards/card-controller.ts';
import type { PermissionCards } from '../cards/permission-cards.ts';
import { chunkText } from './chunk-text.ts';
import type { AnswerPlace, GrowingReplies } from './growing-replies.ts';
import { sendMediaAttachmentsFeishu } from './reply-media.ts';
import { readFeishuTarget } from './reply-route.ts';

interface Deps {
  channelId: string;
  api: FeishuApi;
  messages: FeishuMessages;
  typing: TypingReactions;
  growing: GrowingReplies;
  permissionCards: PermissionCards;
  createCard: (target: FeishuTarget) => FeishuCardController;
  registerPermissionCard: (requestId: string, card: PermissionCard) => void;
  /** Returns the file's real path. Throws if it may not be sent to people outside. */
  assertDeliverable: (file: string, sourceSubChatId: string | undefined) => Promise<string>;
}

const nothingSent: FeishuSendResult = { ok: true };

/** Delivers the agent's messages. Those of one conversation keep their order. */
export class FeishuReplies {
  readonly #deps: Deps;
  readonly #order = new KeyedMutex();
  /** The parts of messages that the platform has, by the message's key and the part. */
  readonly #sentParts = new RecentResults<FeishuSendResult>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  sendFinal(request: FinalMessageRequest): Promise<DeliveryOutcome> {
    return this.#deliver(request, () => this.#send(request));
  }

  updateLive(request: LiveMessageRequest): Promise<DeliveryOutcome> {
    return this.#deliver(request, async () => {
      const { presentation } = request;
      if (presentation.kind === 'tool-progress') return this.#showProgress(request, presentation);
      const { text } = convertPresentation(presentation, true);
      const messageId = await this.#deps.growing.showText(placeOf(request), text);
      return messageId ? { ok: true, messageId } : suppressed('card_unavailable');
    });
  }

  async #deliver(
    request: FinalMessageRequest,
    send: () => Promise<FeishuSendResult | DeliveryOutcome>,
  ): Promise<DeliveryOutcome> {
    const { conversationId } = request.target;
    const result = await this.#order
      .run(conversationId, send)
      .catch((error: unknown) => ({ ok: false, error: errorMessage(error) }) as const);
    if ('receipts' in result) return result;
    const id = request.logicalMessageId ?? conversationId;
    return toDeliveryOutcome(this.#deps.channelId, id, result);
  }

  async #send(request: FinalMessageRequest): Promise<FeishuSendResult | DeliveryOutcome> {
    const { target, presentation, deliveryHints = {} } = request;
    const { conversationId } = target;
    const { growing } = this.#deps;
    if (presentation.kind === 'tool-progress') return this.#showProgress(request, presentation);
    if (presentation.kind === 'auto-reply') return this.#sendAutoReply(request, presentation);
    if (presentation.kind === 'permission') {
      await growing.commitCards(conversationId);
      return this.#askPermission(request, presentation);
    }
    const { turnComplete, purpose } = deliveryHints;
    // The answer goes on below a question or a notice, but not below the answer to a command, which is complete.
    const isInterjection = presentation.kind === 'text' && purpose === 'system' && !turnComplete;
    if (isInterjection || presentation.kind === 'question')
      await growing.commitCards(conversationId);
    const { text, media = [] } = convertPresentation(presentation, true);
    const answer = await this.#once(request, 'text', () => this.#sendAnswer(request, text));
    if (!answer.ok) return answer;
    // A command can be answered while another message is worked on.
    if (turnComplete && purpose === undefined) await growing.endTurn(placeOf(request));
    return media.length > 0 ? this.#sendMedia(request, media, answer.messageId) : answer;
  }

  #askPermission(
    request: FinalMessageRequest,
    presentation: PermissionPresentation,
  ): Promise<FeishuSendResult> {
    const { permissionCards, registerPermissionCard } = this.#deps;
    return this.#once(request, 'permission', async (idempotencyKey) => {
      const target = readFeishuTarget(request.target);
      const { result, card } = await permissionCards.send(target, presentation, idempotencyKey);
      if (result.ok) registerPermissionCard(presentation.requestId, card);
      return result;
    });
  }

  /** Ends the card that grew during the turn, or sends the text as a new message. */
  async #sendAnswer(request: FinalMessageRequest, text: string): Promise<FeishuSendResult> {
    if (!text.trim()) return nothingSent;
    const { presentation, deliveryHints = {} } = request;
    const isError = presentation.kind === 'error';
    const isPlain = deliveryHints.forcePlainText || deliveryHints.purpose !== undefined;
    if (isPlain) return this.#sendText(request, text);
    const { sent, unsentText } = await this.#deps.growing.finish(placeOf(request), text, {
      isError,
    });
    if (sent) return sent;
    // An earlier attempt may have begun to send the text in plain messages.
    const hasBegun = this.#sentParts.get(partKey(request, 'text:0')) !== undefined;
    const card = hasBegun ? undefined : await this.#sendCard(request, unsentText, isError);
    return card ?? this.#sendText(request, unsentText);
  }

  /** Returns undefined if the platform takes no card. */
  async #sendCard(
    request: FinalMessageRequest,
    text: string,
    isError: boolean,
  ): Promise<FeishuSendResult | undefined> {
    const { createCard, api } = this.#deps;
    const card = createCard(readFeishuTarget(request.target));
    try {
      const payload = card.buildCompleteCardKitPayload(text, { isError });
      await card.createAndSendCard(payload, 'sendFinal', {
        idempotencyKey: request.idempotencyKey,
      });
      return { ok: true, messageId: card.messageId };
    } catch (error) {
      // The sender repeats the message with the same key, by which the platform recognises it.
      if (error instanceof UncertainCardError) return { ok: false, error: error.message };
      api.log.warn('CardKit creation failed, will fallback to text', error);
      return undefined;
    }
  }

  async #sendText(request: FinalMessageRequest, text: string): Promise<FeishuSendResult> {
    const target = readFeishuTarget(request.target);
    let result = nothingSent;
    for (const [index, chunk] of chunkText(text).entries()) {
      result = await this.#once(request, `text:${index}`, (idempotencyKey) =>
        this.#deps.messages.answer(
          index === 0 ? target : { chatId: target.chatId },
          { type: 'text', content: { text: chunk } },
          { idempotencyKey },
        ),
      );
      if (!result.ok) return result;
    }
    return result;
  }

  /** Sends the files that have not arrived yet, and tells by their places which still have not. */
  async #sendMedia(
    request: FinalMessageRequest,
    media: readonly ReplyMedia[],
    textMessageId: string | undefined,
  ): Promise<FeishuSendResult> {
    const keyOf = (item: ReplyMedia) => partKey(request, `media:${item.path}`);
    const failedMedia: number[] = [];
    const result = await sendMediaAttachmentsFeishu(
      {
        ...this.#deps,
        assertDeliverable: (file) => this.#deps.assertDeliverable(file, request.sourceSubChatId),
        keyOf,
        onSent: (item) => this.#sentParts.set(keyOf(item), nothingSent),
        onFailed: (item) => failedMedia.push(media.indexOf(item)),
      },
      media.filter((item) => !this.#sentParts.get(keyOf(item))),
      request.target.conversationId,
    );
    if (result.ok && failedMedia.length === 0) return { messageId: textMessageId, ...result };
    if (!result.ok && !textMessageId && failedMedia.length === media.length) return result;
    const { error } = result;
    return { ok: true, messageId: textMessageId, status: 'partial_sent', error, failedMedia };
  }

  /** Marks the message that the agent works on. A message that waits gets an answer in words. */
  async #sendAutoReply(
    request: FinalMessageRequest,
    { status, source }: AutoReplyPresentation,
  ): Promise<FeishuSendResult> {
    if (status === 'queued') {
      return this.#sendText(request, convertPresentation(request.presentation, true).text);
    }
    await this.#deps.typing.addTypingReaction(
      `${this.#deps.channelId}:${request.target.conversationId}`,
      source.messageId,
    );
    return nothingSent;
  }

  async #showProgress(
    request: FinalMessageRequest,
    { status, steps }: ToolProgressPresentation,
  ): Promise<FeishuSendResult | DeliveryOutcome> {
    const latest = status === 'running' ? steps.at(-1) : undefined;
    const activity = latest ? describeToolStep(latest) : '';
    const messageId = await this.#deps.growing.showActivity(placeOf(request), activity);
    return messageId ? { ok: true, messageId } : suppressed('card_unavailable');
  }

  /** Sends a part of a message, unless an earlier attempt to send the same message has already done it. */
  async #once(
    request: FinalMessageRequest,
    part: string,
    send: (idempotencyKey: string | undefined) => Promise<FeishuSendResult>,
  ): Promise<FeishuSendResult> {
    const key = partKey(request, part);
    const known = this.#sentParts.get(key);
    if (known) return known;
    const result = await send(key);
    if (result.ok) this.#sentParts.set(key, result);
    return result;
  }
}

/** The card of an answer also shows its tools, whose updates have a lane of their own. */
function placeOf(request: FinalMessageRequest | LiveMessageRequest): AnswerPlace {
  const { target, logicalMessageId = '', sourceSubChatId: subChatId } = request;
  const lane = 'lane' in request ? request.lane : logicalMessageId;
  return {
    conversationId: target.conversationId,
    subChatId,
    lane: lane.replace(/:tools$/, ''),
    target: readFeishuTarget(target),
  };
}

function partKey({ idempotencyKey }: FinalMessageRequest, part: string): string | undefined {
  return idempotencyKey && `${idempotencyKey}:${part}`;
}

function suppressed(reason: string): DeliveryOutcome {
  return { status: 'suppressed', receipts: [], reason };
}
