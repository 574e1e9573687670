import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorMessage } from '#shared/errors.ts';
import type { FeishuAnswer, FeishuApi } from './feishu-api.ts';

export type FeishuSendResult =
  | {
      ok: true;
      messageId?: string;
      status?: 'partial_sent';
      error?: string;
      /** With "partial_sent", the places of the files that were not sent. */
      failedMedia?: number[];
    }
  /** After a lost connection, the platform may have sent the message all the same. */
  | { ok: false; error: string; isUncertain?: boolean };

interface SendOptions {
  /** The platform sends a message with the same key only once within an hour. */
  idempotencyKey?: string;
}

export interface FeishuMessage {
  type: 'text' | 'image' | 'file' | 'interactive';
  content: Record<string, unknown>;
}

/** Where an answer goes. Without a message to reply to, it is sent to the chat. */
export interface FeishuTarget {
  chatId: string;
  replyToMessageId?: string;
}

/** The answer to a reply to a message that its sender has recalled. */
const recalledCode = '230011';
const chatMessagesPath = '/im/v1/messages?receive_id_type=chat_id';

/** Sends messages as the application's robot. */
export class FeishuMessages {
  readonly #api: FeishuApi;

  constructor(api: FeishuApi) {
    this.#api = api;
  }

  /** Throws if the platform's answer never arrived, because the message may have been sent. */
  async sendFeishuProactiveUserText(
    { receiveId }: { receiveId: string },
    text: string,
  ): Promise<FeishuSendResult> {
    try {
      return await this.#post(
        '/im/v1/messages?receive_id_type=open_id',
        { receive_id: receiveId, ...toBody({ type: 'text', content: { text } }) },
        ['Proactive user message failed', 'Proactive user message API error'],
      );
    } catch (error) {
      const reason = errorMessage(error);
      throw new Error(`Feishu proactive user delivery outcome is unknown: ${reason}`, {
        cause: error,
      });
    }
  }

  sendProactiveMessage(
    chatId: string,
    text: string,
    options?: SendOptions,
  ): Promise<FeishuSendResult> {
    return this.sendToChat(chatId, { type: 'text', content: { text } }, options);
  }

  sendImageMessageProactive(
    chatId: string,
    imageKey: string,
    options?: SendOptions,
  ): Promise<FeishuSendResult> {
    const message: FeishuMessage = { type: 'image', content: { image_key: imageKey } };
    return this.#sendSafely(chatMessagesPath, { receive_id: chatId, ...toBody(message, options) }, [
      'Send image failed',
      'Image message API error',
    ]);
  }

  sendFileMessageProactive(
    chatId: string,
    fileKey: string,
    options?: SendOptions,
  ): Promise<FeishuSendResult> {
    const message: FeishuMessage = { type: 'file', content: { file_key: fileKey } };
    return this.#sendSafely(chatMessagesPath, { receive_id: chatId, ...toBody(message, options) }, [
      'Send file failed',
      'File message API error',
    ]);
  }

  /** Replies to the message, or writes to the chat if there is none any more. */
  async answer(
    { chatId, replyToMessageId }: FeishuTarget,
    message: FeishuMessage,
    options?: SendOptions,
  ): Promise<FeishuSendResult> {
    if (replyToMessageId) {
      const result = await this.reply(replyToMessageId, message, options);
      if (result.ok || !result.error.includes(recalledCode)) return result;
    }
    return this.sendToChat(chatId, message, options);
  }

  reply(
    messageId: string,
    message: FeishuMessage,
    options?: SendOptions,
  ): Promise<FeishuSendResult> {
    const path = `/im/v1/messages/${encodeURIComponent(messageId)}/reply`;
    return this.#sendSafely(path, toBody(message, options), ['Reply failed', 'Reply API error']);
  }

  sendToChat(
    chatId: string,
    message: FeishuMessage,
    options?: SendOptions,
  ): Promise<FeishuSendResult> {
    return this.#sendSafely(chatMessagesPath, { receive_id: chatId, ...toBody(message, options) }, [
      'Proactive message failed',
      'Message API error',
    ]);
  }

  async #sendSafely(
    path: string,
    body: Record<string, unknown>,
    errors: [http: string, api: string],
  ): Promise<FeishuSendResult> {
    try {
      return await this.#post(path, body, errors);
    } catch (error) {
      return { ok: false, error: errorMessage(error), isUncertain: true };
    }
  }

  async #post(
    path: string,
    body: Record<string, unknown>,
    [httpError, apiError]: [http: string, api: string],
  ): Promise<FeishuSendResult> {
    const response = await this.#api.call(path, { method: 'POST', body });
    if (!response.ok) {
      return { ok: false, error: `${httpError}: ${response.status} ${await response.text()}` };
    }
    const answer = (await response.json()) as FeishuAnswer<{ message_id?: string }>;
    if (answer.code !== 0) return { ok: false, error: `${apiError}: ${answer.msg}` };
    return { ok: true, messageId: answer.data?.message_id };
  }
}

function toBody({ type, content }: FeishuMessage, { idempotencyKey }: SendOptions = {}) {
  return {
    content: JSON.stringify(content),
    msg_type: type,
    // The platform takes at most 50 characters.
    ...(idempotencyKey && { uuid: sha256Hex(idempotencyKey).slice(0, 50) }),
  };
}
