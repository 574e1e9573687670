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
  readonly #pending = new Set<WhatsAppMessage>();

  constructor(
    context: Pick<ChannelRuntimeContext, 'whenActive' | 'receive' | 'signal' | 'log'>,
    messages: Pick<WhatsAppInboundMessages, 'toEnvelope'>,
  ) {
    this.#context = context;
    this.#messages = messages;
  }

  receive(messages: readonly WhatsAppMessage[], socket: WhatsAppSocket): void {
    for (const message of messages) {
      this.#pending.add(message);
      void this.#conversations.run(message.key.remoteJid ?? '', async () => {
        try {
          await this.#accept(message, socket);
        } catch (error) {
          const data = { messageId: message.key.id, error: errorMessage(error) };
          this.#context.log.error('Failed to accept a WhatsApp message', data);
        }
        if (!this.#context.signal.aborted) this.#pending.delete(message);
      });
    }
  }

  /** Returns the messages that were not stored before the channel stopped. The next start has to take them over. */
  listPending(): WhatsAppMessage[] {
    return [...this.#pending];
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
