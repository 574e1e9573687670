import type { ChannelStateStore } from '../../framework/plugins/channel-plugin.ts';

const stateKey = 'threads';
const rememberedThreads = 500;

/** Remembers the threads that the agent takes part in, where it needs no mention. */
export class KnownThreads {
  readonly #state: ChannelStateStore;
  readonly #ids: Set<string>;

  constructor(state: ChannelStateStore) {
    this.#state = state;
    const stored = state.get(stateKey);
    this.#ids = new Set(Array.isArray(stored) ? stored.map(String) : []);
  }

  has(conversationId: string): boolean {
    return this.#ids.has(conversationId);
  }

  add(conversationId: string): void {
    if (this.#ids.has(conversationId)) return;
    this.#ids.add(conversationId);
    const [oldest] = this.#ids;
    if (this.#ids.size > rememberedThreads) this.#ids.delete(oldest!);
    this.#state.set(stateKey, [...this.#ids]);
  }
}
