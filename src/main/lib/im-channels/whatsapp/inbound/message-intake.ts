import { delay } from '#shared/async/abort.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ChannelRuntimeContext } from '../../framework/plugins/channel-plugin.ts';
import type { WhatsAppMessage, WhatsAppSocket } from '../library/whatsapp-library.ts';
import type { WhatsAppInboundMessages } from './inbound-messages.ts';

const retryDelaysMs = [1000, 5000, 30_000];

/** Hands the messages to the agent. Those of one conversation keep their order. */
export class MessageIntake {
  readonly #context: Pick<ChannelRuntimeContext, 'whenActive' | 'receive' | 'signal' | 'log'>;
  readonly #messages: Pick<WhatsAppInboundMessages, 'toEnvelope'>;
  readonly #conversations = new KeyedMutex();

  constructor(
    context: Pick<ChannelRuntimeContext, 'whenActive' | 'receive' | 'signal' | 'log'>,
    messages: Pick<WhatsAppInboundMessages, 'toEnvelope'>,
  ) {
    this.#context = context;
    this.#messages = messages;
  }

  receive(messages: readonly WhatsAppMessage[], socket: WhatsAppSocket): void {
    for (const message of messages) {
      const work = (): Promise<void> => this.#accept(message, socket);
      this.#conversations.run(message.key.remoteJid ?? '', work).catch((error: unknown) => {
        const data = { messageId: message.key.id, error: errorMessage(error) };
        this.#context.log.error('Failed to accept a WhatsApp message', data);
      });
    }
  }

  /** WhatsApp does not deliver a message again, because the client has acknowledged it already. */
  async #accept(message: WhatsAppMessage, socket: WhatsAppSocket): Promise<void> {
    const envelope = await this.#context.whenActive(() =>
      this.#messages.toEnvelope(message, socket),
    );
    if (!envelope) return;
    for (const delayMs of retryDelaysMs) {
      try {
        await this.#context.receive(envelope);
        return;
      } catch (error) {
        const data = { messageId: message.key.id, error: errorMessage(error) };
        this.#context.log.warn('Failed to store a WhatsApp message, trying again', data);
        await delay(delayMs, this.#context.signal);
      }
    }
    await this.#context.receive(envelope);
  }
}
