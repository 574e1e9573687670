import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/** The connections of the identity that left did not close. */
export class IdentityConnectorCloseError extends CodedError {
  constructor(cause: unknown) {
    const message = 'Failed to close the connections of the previous identity';
    super('IDENTITY_CHANNEL_CLOSE_FAILED', { message, cause });
  }
}

interface Callbacks {
  /** Drops at once what the identity that leaves must no longer see. */
  clearProjection: () => void;
  /** Resolves when every connection of the identity is closed. */
  deactivate: () => Promise<void>;
  activate: (scope: LocalIdentityScope) => Promise<void> | void;
}

/** Closes the connections of one identity before it opens those of the next. */
export class IdentityConnectorLifecycle {
  readonly #callbacks: Callbacks;
  #generation = 0;
  #closing: Promise<void> = Promise.resolve();

  constructor(callbacks: Callbacks) {
    this.#callbacks = callbacks;
  }

  /**
   * Changes to the identity, or to none. Of overlapping changes only the last one activates. Throws an
   * `IdentityConnectorCloseError`, and activates nothing, if a connection did not close.
   */
  async update(nextScope: LocalIdentityScope | null): Promise<void> {
    const generation = ++this.#generation;
    const scope = nextScope && Object.freeze({ ...nextScope });
    this.#callbacks.clearProjection();
    const deactivation = (async () => this.#callbacks.deactivate())();
    this.#closing = this.#close(this.#closing, deactivation);
    await this.#closing;
    if (scope && this.#generation === generation) await this.#callbacks.activate(scope);
  }

  async #close(previous: Promise<void>, deactivation: Promise<void>): Promise<void> {
    const [before, now] = await Promise.allSettled([previous, deactivation]);
    if (now.status === 'rejected') throw new IdentityConnectorCloseError(now.reason);
    if (before.status === 'fulfilled') return;
    try {
      await this.#callbacks.deactivate();
    } catch (error) {
      throw new IdentityConnectorCloseError(error);
    }
  }
}
