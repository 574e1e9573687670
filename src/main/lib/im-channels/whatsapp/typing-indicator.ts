import type { CategoryLogger } from '#shared/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { WhatsAppSocket } from './library/whatsapp-library.ts';

/** WhatsApp hides the indicator after about this time. */
const refreshMs = 20_000;
/** A turn whose end was missed must not look busy for ever. */
const longestMs = 10 * 60_000;

/** Shows in conversations that the agent works. */
export class TypingIndicator {
  readonly #getSocket: () => WhatsAppSocket | undefined;
  readonly #log: CategoryLogger;
  readonly #timers = new Map<string, { chatJid: string; timer: NodeJS.Timeout }>();

  constructor(deps: { getSocket: () => WhatsAppSocket | undefined; log: CategoryLogger }) {
    this.#getSocket = deps.getSocket;
    this.#log = deps.log;
  }

  start(conversationId: string, chatJid: string): void {
    clearInterval(this.#timers.get(conversationId)?.timer);
    const endsAt = Date.now() + longestMs;
    const timer = setInterval(() => {
      if (Date.now() < endsAt) this.#send(chatJid, 'composing');
      else this.stop(conversationId);
    }, refreshMs).unref();
    this.#timers.set(conversationId, { chatJid, timer });
    this.#send(chatJid, 'composing');
  }

  stop(conversationId: string): void {
    const running = this.#timers.get(conversationId);
    if (!running) return;
    clearInterval(running.timer);
    this.#timers.delete(conversationId);
    this.#send(running.chatJid, 'paused');
  }

  dispose(): void {
    for (const { timer } of this.#timers.values()) clearInterval(timer);
    this.#timers.clear();
  }

  #send(chatJid: string, state: 'composing' | 'paused'): void {
    this.#getSocket()
      ?.sendPresenceUpdate(state, chatJid)
      .catch((error: unknown) => {
        this.#log.debug('Failed to show the typing indicator', { error: errorMessage(error) });
      });
  }
}
