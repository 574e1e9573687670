import { t } from '#main/lib/desktop/language.ts';
import { getApiErrorTranslation } from '#main/lib/texts/api-error-translation.ts';
import type { TurnError } from '#shared/chat-session/agent-turn-events.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { detachLocalFiles } from '../framework/platform-adapter/local-references.ts';
import type { ChannelPluginDefinition } from '../framework/plugins/channel-plugin.ts';
import {
  type AssertDeliverableFile,
  listFailedFiles,
  prepareAnswerMedia,
  takeImages,
} from './answer-media.ts';
import { toAnswer, toRequest } from '../framework/platform-adapter/message-requests.ts';
import type { ReplyDelivery } from './reply-delivery.ts';
import type {
  DeliveryHints,
  DeliveryOutcome,
  MediaPresentationItem,
  Presentation,
} from '../framework/plugins/reply-records.ts';
import type { ReplyWatch } from './reply-watch.ts';
import { sanitizeFreeText } from './tool-progress.ts';

interface Deps {
  delivery: ReplyDelivery;
  assertDeliverableFile: AssertDeliverableFile;
  /** Tells the user in the desktop window. */
  appendImDeliveryNotice: (notice: { subChatId: string; text: string; channelId: string }) => void;
  log: CategoryLogger;
}

const maxReasonLength = 1000;

/**
 * Sends what ends a turn: the answer with its files, or the reason why there is none. Each operation returns whether
 * that has reached the conversation.
 */
export class AnswerDelivery {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async sendAnswer(
    watch: ReplyWatch,
    plugin: ChannelPluginDefinition,
    markdown: string,
  ): Promise<boolean> {
    const { assertDeliverableFile, log } = this.#deps;
    const { capabilities } = plugin.message;
    const text = takeImages(watch, markdown, plugin.message);
    const media = await prepareAnswerMedia(watch, capabilities, assertDeliverableFile);
    const { items, links, refused, dropped } = media;
    if (dropped > 0) {
      const fields = { pending: items.length + dropped, deliverable: items.length };
      log.info('Filtered unsupported or excess reply media', fields);
    }
    const newLinks = links.filter((link) => !text.includes(link));
    const answer = [text, ...newLinks].filter(Boolean).join('\n\n');
    // Whoever has answered a question still waits for a result.
    const isAwaited = !watch.hasNarrated || watch.grownCount > 0;
    // A message that has grown must end, even if its text is gone.
    const isTextNeeded = watch.hasGrown || (isAwaited && items.length === 0);
    let hasArrived: boolean | undefined;
    if (answer !== '' || isTextNeeded) {
      hasArrived = await this.#send(
        watch,
        toAnswer(answer || t('channels.reply.empty')),
        watch.answerId,
        {
          turnComplete: items.length === 0,
        },
      );
    }
    if (items.length > 0) refused.push(...(await this.#sendMedia(watch, items)));
    if (refused.length > 0) {
      const files = refused.join(', ');
      const notice = { kind: 'text', text: t('channels.reply.filesNotSent', { files }) } as const;
      const isNoticeSent = await this.#send(watch, notice, `${watch.lane}:refused`, {
        purpose: 'system',
      });
      hasArrived ??= isNoticeSent;
    }
    return hasArrived ?? true;
  }

  async sendError(watch: ReplyWatch, error: TurnError): Promise<boolean> {
    const { errorKey, errorCode } = error.descriptor ?? {};
    const key = errorKey ?? errorCode;
    const isKnown = typeof key === 'string' || typeof key === 'number';
    const { title, message } = isKnown
      ? getApiErrorTranslation(key)
      : { title: t('channels.reply.failed'), message: error.message };
    const description = sanitizeFreeText(message, maxReasonLength) ?? '';
    return this.#sendEnd(watch, { kind: 'error', title, description });
  }

  async sendStopped(watch: ReplyWatch): Promise<boolean> {
    return this.#sendEnd(watch, { kind: 'text', text: t('channels.reply.stopped') });
  }

  /** Keeps the part of the answer that the agent has written, and says below it how the turn ended. */
  async #sendEnd(watch: ReplyWatch, end: Presentation): Promise<boolean> {
    const text = detachLocalFiles(watch.textAcc).text.trim();
    if (text !== '') await this.#send(watch, toAnswer(text), watch.answerId, {});
    const id = text === '' ? watch.answerId : `${watch.lane}:end`;
    return this.#send(watch, end, id, { turnComplete: true });
  }

  /** Returns the names of the files that did not arrive. */
  async #sendMedia(watch: ReplyWatch, items: MediaPresentationItem[]): Promise<string[]> {
    const hints = { turnComplete: true };
    const request = toRequest(watch, `${watch.lane}:media`, { kind: 'media', items }, hints);
    const outcome = await this.#deps.delivery.sendReliably(request, () => !watch.disposed);
    const failed = listFailedFiles(outcome, items);
    if (failed.length === 0) this.#reportFailure(watch, outcome);
    return failed;
  }

  async #send(
    watch: ReplyWatch,
    presentation: Presentation,
    id: string,
    deliveryHints: DeliveryHints,
  ): Promise<boolean> {
    const request = toRequest(watch, id, presentation, deliveryHints);
    const outcome = await this.#deps.delivery.sendReliably(request, () => !watch.disposed);
    this.#reportFailure(watch, outcome);
    return outcome.status !== 'failed';
  }

  #reportFailure(watch: ReplyWatch, { status, error, parts }: DeliveryOutcome): void {
    if (status !== 'failed' && status !== 'partial_failed') return;
    const { message = status } = error ?? parts?.find((part) => part.error)?.error ?? {};
    this.reportLostAnswer(watch, message);
  }

  /** Tells the user in the desktop window, because the conversation cannot be told. */
  reportLostAnswer(watch: ReplyWatch, reason: string): void {
    const { subChatId, channelId, disposed, isLossReported } = watch;
    if (disposed || isLossReported) return;
    watch.isLossReported = true;
    this.#deps.log.error('Failed to deliver a reply', { channelId, error: reason });
    const text = t('channels.reply.notDelivered', { reason });
    this.#deps.appendImDeliveryNotice({ subChatId, channelId, text });
  }
}
