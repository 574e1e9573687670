import type { ChannelStateStore } from '../../framework/plugins/channel-plugin.ts';

const stateKey = 'threads';
const rememberedThreads = 500;

/** Remembers the threads that the agent takes part in, where it needs no mention. */
export class KnownThreads {
  readonly #state: ChannelStateStore;
  readonly #ids: Set<string>;
  #isStored = true;

  constructor(state: ChannelStateStore) {
    this.#state = state;
    const stored = state.get(stateKey);
    this.#ids = new Set(Array.isArray(stored) ? stored.map(String) : []);
  }

  has(conversationId: string): boolean {
    return this.#ids.has(conversationId);
  }

  /** Throws if it cannot be stored. The thread is known nevertheless until the next start. */
  add(conversationId: string): void {
    if (this.#isStored && this.#ids.has(conversationId)) return;
    this.#isStored = false;
    this.#ids.add(conversationId);
    const [oldest] = this.#ids;
    if (this.#ids.size > rememberedThreads) this.#ids.delete(oldest!);
    this.#state.set(stateKey, [...this.#ids]);
    this.#isStored = true;
  }
}
