import { randomUUID } from 'node:crypto';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { FeishuApi } from '../api/feishu-api.ts';
import type { FeishuTarget } from '../api/messages.ts';
import { buildCardContent, buildStreamingCard } from './card-content.ts';
import type { CardKit } from './card-kit.ts';
import { streamedElementId, toCardKit } from './card-kit-form.ts';
import type { CardWriteResult } from './connection-retry.ts';
import { splitReasoningText, stripReasoningTags } from './reasoning.ts';

type CardPhase = 'idle' | 'creating' | 'streaming' | 'creation_failed' | 'completed' | 'aborted';

interface Deps {
  api: FeishuApi;
  cardKit: CardKit;
  target: FeishuTarget;
  /** Records that a card was shown. */
  trackCreated?: (event: { channel_id: string }) => void;
}

interface EndOptions {
  isError?: boolean;
  isContinued?: boolean;
}

/** The connection broke while a card was sent, so that it may have arrived. */
export class UncertainCardError extends CodedError {
  constructor(message?: string) {
    super('FEISHU_CARD_UNCERTAIN', { message });
  }
}

/** Shows one reply as a card that grows while the agent writes. */
export class FeishuCardController {
  phase: CardPhase = 'idle';
  cardId?: string;
  messageId?: string;
  /** The number of the card's latest update. */
  sequence = 0;
  isCompleted = false;
  reasoningText?: string;
  reasoningStartTime?: number;
  reasoningElapsedMs?: number;
  createPromise?: Promise<void>;
  readonly #deps: Deps;
  readonly #startedAt = Date.now();
  /** By this key the platform recognises the card if it is sent again. */
  readonly #idempotencyKey = randomUUID();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  elapsed(): number {
    return Date.now() - this.#startedAt;
  }

  transition(phase: CardPhase, reason: string): void {
    this.#deps.api.log.debug('CardKit phase changed', { from: this.phase, to: phase, reason });
    this.phase = phase;
  }

  /**
   * Creates and sends the card once. Leaves the phase "creation_failed" if the platform refuses it, and "idle" if it did
   * not answer. The next call then sends the same card again.
   */
  async ensureCardCreated(): Promise<void> {
    if (this.messageId || this.phase === 'creation_failed' || this.isCompleted) return;
    this.createPromise ??= this.#create().finally(() => (this.createPromise = undefined));
    await this.createPromise;
  }

  /** Throws if the card could not be created or sent. After an `UncertainCardError`, it sends the same card again. */
  async createAndSendCard(
    card: Record<string, unknown>,
    source: string,
    options?: { idempotencyKey?: string },
  ): Promise<void> {
    const { api, cardKit, trackCreated } = this.#deps;
    if (!this.cardId) {
      const cardId = await cardKit.createCardEntity(card);
      if (!cardId) throw new Error('CardKit card.create returned empty card_id');
      this.cardId = cardId;
      this.sequence = 1;
      api.log.debug('CardKit card entity created', { cardId, source });
    }
    const sent = await cardKit.sendCardByCardId(this.cardId, this.#deps.target, options);
    if (!sent.ok) throw new (sent.isUncertain ? UncertainCardError : Error)(sent.error);
    if (!sent.messageId) throw new Error('sendCardByCardId returned empty messageId');
    this.messageId = sent.messageId;
    api.log.debug('CardKit card message sent', { messageId: sent.messageId });
    trackCreated?.({ channel_id: api.brand });
  }

  /** Shows the answer so far, and below it what the agent is doing. Returns whether the card shows it. */
  async update(text: string, activity = ''): Promise<boolean> {
    await this.ensureCardCreated();
    if (this.phase !== 'streaming' || !this.cardId) return false;
    const { reasoningText, answerText = '' } = splitReasoningText(text);
    this.#noteReasoning(reasoningText, answerText !== '');
    const shown = [answerText, activity].filter(Boolean).join('\n\n');
    const card = buildStreamingCard(shown, reasoningText);
    const content = card.elements.find((element) => element.tag === 'markdown')?.content;
    if (!content) return true;
    const { cardKit, api } = this.#deps;
    const result = await cardKit.streamText(
      this.cardId,
      streamedElementId,
      content,
      ++this.sequence,
    );
    if (result.ok || result.reason !== 'refused') return result.ok;
    // The platform ends the streaming mode after ten minutes. A new card content starts it again.
    api.log.debug('CardKit stream refused, replacing the card', {
      cause: errorMessage(result.cause),
    });
    return (await this.#replace(toCardKit(card, { isStreaming: true }))).ok;
  }

  /** Ends the card with this text. `isContinued` says that the answer goes on in another one. */
  async complete(text: string, options: EndOptions = {}): Promise<CardWriteResult> {
    if (!this.cardId) throw new Error('The card was not created');
    const { cardKit } = this.#deps;
    await cardKit.closeStreamingModeWithRetry(this.cardId, ++this.sequence);
    const result = await this.#replace(this.buildCompleteCardKitPayload(text, options));
    if (!result.ok) return result;
    this.isCompleted = true;
    this.transition('completed', 'complete');
    return result;
  }

  buildCompleteCardKitPayload(
    text: string,
    { isError = false, isContinued = false }: EndOptions = {},
  ): Record<string, unknown> {
    const { reasoningText, answerText } = splitReasoningText(text);
    if (reasoningText) {
      this.reasoningText = reasoningText;
      if (this.reasoningStartTime !== undefined) {
        this.reasoningElapsedMs ??= Date.now() - this.reasoningStartTime;
      }
    }
    return toCardKit(
      buildCardContent('complete', {
        text: answerText ?? (stripReasoningTags(text) || text),
        reasoningText: this.reasoningText,
        reasoningElapsedMs: this.reasoningElapsedMs,
        elapsedMs: isContinued ? undefined : this.elapsed(),
        isError,
        isAborted: false,
      }),
    );
  }

  /** Replaces the card by one that says that the reply was stopped. */
  async handleAbort(): Promise<void> {
    if (this.isCompleted) return;
    const { cardKit, api } = this.#deps;
    await this.createPromise;
    // A card whose arrival was not reported may be on the screen.
    if (!this.cardId || this.phase === 'creation_failed') {
      this.#finishAbort('handleAbort.noCard');
      return;
    }
    try {
      await cardKit.closeStreamingModeWithRetry(this.cardId, ++this.sequence);
      const card = buildCardContent('complete', {
        text: 'Aborted.',
        reasoningText: this.reasoningText,
        reasoningElapsedMs: this.reasoningElapsedMs,
        elapsedMs: this.elapsed(),
        isAborted: true,
      });
      const result = await this.#replace(toCardKit(card));
      if (!result.ok) {
        api.log.warn('CardKit abort finalize degraded, card may stay partial', {
          reason: result.reason,
        });
      }
      this.#finishAbort('handleAbort');
      api.log.info('CardKit card aborted');
    } catch (error) {
      api.log.warn('CardKit abort failed', error);
      this.#finishAbort('handleAbort.error');
    }
  }

  async #create(): Promise<void> {
    this.transition('creating', 'ensureCardCreated');
    try {
      const card = toCardKit(buildCardContent('thinking'), { isStreaming: true });
      const idempotencyKey = this.#idempotencyKey;
      await this.createAndSendCard(card, 'ensureCardCreated', { idempotencyKey });
      this.transition('streaming', 'ensureCardCreated.sent');
    } catch (error) {
      if (error instanceof UncertainCardError) {
        this.transition('idle', 'ensureCardCreated.uncertain');
        return;
      }
      this.#deps.api.log.warn('CardKit creation failed, will fallback to text', error);
      this.transition('creation_failed', 'ensureCardCreated.error');
    }
  }

  #replace(card: Record<string, unknown>): Promise<CardWriteResult> {
    return this.#deps.cardKit.replaceCardWithRetry(this.cardId!, card, ++this.sequence);
  }

  #noteReasoning(reasoningText: string | undefined, hasAnswer: boolean): void {
    if (!reasoningText) return;
    this.reasoningText = reasoningText;
    this.reasoningStartTime ??= Date.now();
    if (hasAnswer) this.reasoningElapsedMs ??= Date.now() - this.reasoningStartTime;
  }

  #finishAbort(reason: string): void {
    this.isCompleted = true;
    this.transition('aborted', reason);
  }
}
