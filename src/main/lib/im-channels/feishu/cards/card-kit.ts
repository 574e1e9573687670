import { randomUUID } from 'node:crypto';
import { delay } from '#shared/async/abort.ts';
import type { FeishuAnswer, FeishuApi } from '../api/feishu-api.ts';
import type { FeishuMessages, FeishuSendResult, FeishuTarget } from '../api/messages.ts';
import {
  type CardWriteResult,
  createFreshDispatcher,
  withConnectionRetry,
} from './connection-retry.ts';

type CardPayload = Record<string, unknown>;

/** Creates and updates cards. Every update of a card needs a higher sequence number than the one before. */
export class CardKit {
  readonly #api: FeishuApi;
  readonly #messages: FeishuMessages;

  constructor({ api, messages }: { api: FeishuApi; messages: FeishuMessages }) {
    this.#api = api;
    this.#messages = messages;
  }

  /** Returns the id of the new card, or null if the platform refuses it. */
  async createCardEntity(card: CardPayload): Promise<string | null> {
    const { log, addresses } = this.#api;
    try {
      const response = await this.#api.call(`${addresses.cardKit}/cards`, {
        method: 'POST',
        body: { type: 'card_json', data: JSON.stringify(card) },
      });
      if (!response.ok) {
        const body = await response.text();
        log.warn('CardKit card.create HTTP failed', { status: response.status, body });
        return null;
      }
      const { code, msg, data } = (await response.json()) as FeishuAnswer<{ card_id?: string }>;
      if (code !== 0) log.warn('CardKit card.create API error', { code, msg });
      else if (!data?.card_id) log.warn('CardKit card.create returned empty card_id');
      else return data.card_id;
    } catch (error) {
      log.warn('CardKit card.create exception', error);
    }
    return null;
  }

  /** Shows the card in a chat, as a reply if a message is given. */
  sendCardByCardId(
    cardId: string,
    target: FeishuTarget,
    options?: { idempotencyKey?: string },
  ): Promise<FeishuSendResult> {
    const content = { type: 'card', data: { card_id: cardId } };
    const message = { type: 'interactive', content } as const;
    return this.#messages.answer(target, message, options);
  }

  /** Lets the text of an element grow to the given one. */
  streamText(
    cardId: string,
    elementId: string,
    content: string,
    sequence: number,
  ): Promise<CardWriteResult> {
    const path = `/cards/${cardId}/elements/${elementId}/content`;
    return this.#writeOnce('PUT', path, { content, sequence, uuid: randomUUID() });
  }

  closeStreamingModeWithRetry(cardId: string, sequence: number): Promise<CardWriteResult> {
    const settings = JSON.stringify({ config: { streaming_mode: false } });
    return this.#write('CardKit card.settings', 'PATCH', `/cards/${cardId}/settings`, {
      settings,
      sequence,
    });
  }

  replaceCardWithRetry(
    cardId: string,
    card: CardPayload,
    sequence: number,
  ): Promise<CardWriteResult> {
    return this.#write('CardKit card.update', 'PUT', `/cards/${cardId}`, {
      card: { type: 'card_json', data: JSON.stringify(card) },
      sequence,
    });
  }

  #write(
    label: string,
    method: string,
    path: string,
    fields: Record<string, unknown>,
  ): Promise<CardWriteResult> {
    // By this id the platform recognises an update that arrived although its answer was lost.
    const body = { ...fields, uuid: randomUUID() };
    const { log, signal, addresses } = this.#api;
    return withConnectionRetry(
      label,
      log,
      async (attempt) => {
        if (attempt === 1) return this.#writeOnce(method, path, body);
        const dispatcher = await createFreshDispatcher(addresses.cardKit, log);
        try {
          return await this.#writeOnce(method, path, body, { dispatcher } as RequestInit);
        } finally {
          void dispatcher?.close();
        }
      },
      // The next attempt reports that the channel has stopped.
      { wait: (milliseconds) => delay(milliseconds, signal).catch(() => {}) },
    );
  }

  async #writeOnce(
    method: string,
    path: string,
    body: Record<string, unknown>,
    init?: RequestInit,
  ): Promise<CardWriteResult> {
    try {
      const url = this.#api.addresses.cardKit + path;
      const response = await this.#api.call(url, { method, body, init });
      const { code, msg } = (await response.json()) as FeishuAnswer;
      if (response.ok && code === 0) return { ok: true };
      return {
        ok: false,
        reason: 'refused',
        cause: new Error(`${code ?? response.status} ${msg}`),
      };
    } catch (cause) {
      return { ok: false, reason: this.#api.signal?.aborted ? 'stopped' : 'network', cause };
    }
  }
}
