import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { createChannelInboundEnvelope } from '../../framework/plugins/inbound-envelope.ts';
import type { ChannelRuntimeContext, CardPress } from '../../framework/plugins/channel-plugin.ts';
import type { InboundMessage } from '../../framework/plugins/inbound-message.ts';
import { readCardCallback } from '../../tamblo/inbound/card-callback.ts';
import {
  type DownloadFile,
  readRobotMessage,
  toChannelMessage,
} from '../../tamblo/inbound/robot-message.ts';
import type { PushedMessage } from '../gateway/push-connection.ts';

/** The subjects of pushed messages. */
export const topics = {
  robotMessage: '/v1.0/robot/messages',
  cardCallback: '/v1.0/card/callbacks',
  bindingRevoked: 'binding.revoked',
};

interface Deps {
  context: Pick<ChannelRuntimeContext, 'channelId' | 'receive' | 'handleCardPress' | 'log'>;
  download: DownloadFile;
  forgetSession: () => void;
  /** Called with the first message of a staff member. */
  welcome: (staffId: string) => void;
}

/** Handles what the gateway delivers for the shared robot. */
export class PushedMessageHandler {
  readonly #deps: Deps;
  readonly #conversations = new KeyedMutex();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws if the message should be delivered again. */
  async handle({ type, headers, data }: PushedMessage): Promise<void> {
    const { log } = this.#deps.context;
    const { topic } = headers;
    const text = typeof data === 'string' ? data : JSON.stringify(data ?? null);
    if (type === 'SYSTEM') {
      if (topic !== topics.bindingRevoked) return;
      log.warn('Dorpa gateway session was revoked');
      this.#deps.forgetSession();
    } else if (topic === topics.cardCallback) this.#handleCardCallback(text);
    else if (topic === topics.robotMessage) await this.#receive(text);
    else log.debug('Ignored a pushed dorpa message', { topic });
  }

  #handleCardCallback(data: string): void {
    const { log, handleCardPress } = this.#deps.context;
    try {
      const callback = readCardCallback(data);
      if (!callback) return;
      const { outTrackId: cardId, action, userId } = callback;
      log.info('Dorpa card callback received', { cardId, action, userId: userId.slice(0, 8) });
      // The id of a direct chat is the staff id of its employee.
      const press: CardPress = { cardId, action, userId, conversationId: userId };
      if (!handleCardPress(press)) log.info('No question was waiting for a press on a card');
    } catch (error) {
      log.warn('Failed to process dorpa card callback', error);
    }
  }

  async #receive(data: string): Promise<void> {
    const { context, download, welcome } = this.#deps;
    const message = readRobotMessage(data);
    if (!message) {
      context.log.warn('Ignored a dorpa message that cannot be read');
      return;
    }
    await this.#conversations.run(message.conversationId, async () => {
      const received = withStaffId(await toChannelMessage(context.channelId, message, download));
      await context.receive(createChannelInboundEnvelope(received));
      if (received.conversationType === 'direct') welcome(received.conversationId);
    });
  }
}

/** Employees are known by their staff ids, which cards and direct chats also use. */
function withStaffId(message: InboundMessage): InboundMessage {
  const { staffId } = message.sender;
  if (!staffId) return message;
  return {
    ...message,
    sender: { ...message.sender, id: staffId },
    ...(message.conversationType === 'direct' && { conversationId: staffId }),
  };
}
