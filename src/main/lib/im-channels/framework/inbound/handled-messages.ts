import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { ChannelStateStore } from '../plugins/channel-plugin.ts';
import type { InboundMessage } from '../plugins/inbound-message.ts';
import { createMessageDedup } from './message-dedup.ts';

interface Deps {
  getState: (channelId: string) => ChannelStateStore;
  /** Returns whether the queue has ever accepted this input. */
  hasInput: (inputId: string) => boolean;
}

const stateKey = 'handled-messages';
const maxStored = 200;
const ttlMs = 24 * 60 * 60_000;

/**
 * Recognises messages that a platform delivers again, also after a restart. The queue remembers the messages that
 * started turns; the ids of the others, such as commands, are kept in the channel's state.
 */
export class HandledMessages {
  readonly #deps: Deps;
  readonly #recent = createMessageDedup({ ttlMs, cleanupThreshold: 1000 });
  /** The stored ids by channel, so that a message need not decrypt them. */
  readonly #stored = new Map<string, readonly string[]>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  has(message: InboundMessage): boolean {
    const inputId = toInputId(message);
    if (this.#recent.isProcessed(inputId)) return true;
    const isKnown =
      this.#deps.hasInput(inputId) || this.#readStored(message.channelId).includes(inputId);
    if (isKnown) this.#recent.markProcessed(inputId);
    return isKnown;
  }

  /** Records a message. One that the queue has not stored must be kept here. */
  add(message: InboundMessage, { isInQueue }: { isInQueue: boolean }): void {
    const inputId = toInputId(message);
    this.#recent.markProcessed(inputId);
    if (isInQueue) return;
    const { channelId } = message;
    const stored = [...this.#readStored(channelId), inputId].slice(-maxStored);
    this.#deps.getState(channelId).set(stateKey, stored);
    this.#stored.set(channelId, stored);
  }

  clear(): void {
    this.#recent.clear();
    this.#stored.clear();
  }

  #readStored(channelId: string): readonly string[] {
    const known = this.#stored.get(channelId);
    if (known) return known;
    const value = this.#deps.getState(channelId).get(stateKey);
    const stored = Array.isArray(value) ? value.filter((id) => typeof id === 'string') : [];
    this.#stored.set(channelId, stored);
    return stored;
  }
}

/** Returns the id of the message's input, which is the same for each delivery. It has the form of a UUID. */
export function toInputId({ channelId, conversationId, messageId }: InboundMessage): string {
  // Two users of this computer can receive the same message.
  const { identityKey } = requireChatIdentityScope();
  const digest = sha256Hex(JSON.stringify([identityKey, channelId, conversationId, messageId]));
  const groups = [digest.slice(0, 8), digest.slice(8, 12), `8${digest.slice(13, 16)}`];
  return [...groups, `a${digest.slice(17, 20)}`, digest.slice(20, 32)].join('-');
}
