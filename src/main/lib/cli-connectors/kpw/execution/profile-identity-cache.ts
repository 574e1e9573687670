import { untilAborted } from '#shared/async/abort.ts';

/** Whom the organisation's credential stands for. */
export interface ManagedIdentityFacts {
  organizations: { corpId: string; userIds: string[]; issue?: string }[];
}

/** Remembers whom the credential stands for, until the account changes. */
export class KpwProfileIdentityCache {
  readonly #signal: AbortSignal;
  #facts: Promise<ManagedIdentityFacts> | undefined;

  constructor(signal: AbortSignal) {
    this.#signal = signal;
  }

  /** Returns the known facts, or else those that `load` returns. A failure is not remembered. */
  async get(load: () => Promise<ManagedIdentityFacts>): Promise<ManagedIdentityFacts> {
    this.#signal.throwIfAborted();
    const running = this.#facts;
    if (running) {
      try {
        return await untilAborted(running, this.#signal);
      } catch {
        // Whoever has asked first may only have been cancelled.
        return this.get(load);
      }
    }
    this.#facts = load().catch((error: unknown) => {
      this.#facts = undefined;
      throw error;
    });
    return untilAborted(this.#facts, this.#signal);
  }
}
