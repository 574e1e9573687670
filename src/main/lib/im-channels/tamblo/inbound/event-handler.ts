import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { PermissionAction } from '#shared/im-channels/channels.ts';
import { createChannelInboundEnvelope } from '../../framework/plugins/inbound-envelope.ts';
import type { ChannelRuntimeContext } from '../../framework/plugins/channel-plugin.ts';
import { cardCallbackTopic, robotMessageTopic } from '../connection/open-connection.ts';
import { readCardCallback } from './card-callback.ts';
import { type DownloadFile, readRobotMessage, toChannelMessage } from './robot-message.ts';

interface Deps {
  download: DownloadFile;
  /** Shows on a permission card how it was answered. */
  settleCard: (cardId: string, action: PermissionAction) => Promise<void>;
}

/** Hands the platform's events to the framework. */
export class TambloEventHandler {
  readonly #context: ChannelRuntimeContext;
  readonly #deps: Deps;
  /** Keeps a short message from overtaking an earlier one with files. */
  readonly #conversations = new KeyedMutex();

  constructor(context: ChannelRuntimeContext, deps: Deps) {
    this.#context = context;
    this.#deps = deps;
  }

  /** Throws if the event should be delivered again. */
  async handle(topic: string, data: string): Promise<void> {
    if (topic === robotMessageTopic) await this.#receiveMessage(data);
    else if (topic === cardCallbackTopic) this.#receivePress(data);
    else this.#context.log.debug('Ignored a Tamblo event', { topic });
  }

  async #receiveMessage(data: string): Promise<void> {
    const { channelId, log } = this.#context;
    const message = readRobotMessage(data);
    if (!message) {
      log.warn('Ignored a Tamblo message that cannot be read');
      return;
    }
    await this.#conversations.run(message.conversationId, async () => {
      const converted = await toChannelMessage(channelId, message, this.#deps.download);
      if (converted.content.parts?.length === 0) {
        log.info('Ignored a Tamblo message without text or files', { kind: message.msgtype });
        return;
      }
      await this.#context.receive(createChannelInboundEnvelope(converted, 'stream'));
    });
  }

  #receivePress(event: string): void {
    const press = readCardCallback(event);
    if (!press) return;
    const { outTrackId: cardId, userId, action } = press;
    const isAnswer = this.#context.handleCardPress({ cardId, action, userId });
    if (!isAnswer) {
      const data = { cardId, action };
      this.#context.log.info('No question was waiting for a press on a card', data);
      return;
    }
    this.#deps.settleCard(cardId, action).catch((error: unknown) => {
      const data = { cardId, error: errorMessage(error) };
      this.#context.log.warn('Failed to show the answer on a permission card', data);
    });
  }
}
