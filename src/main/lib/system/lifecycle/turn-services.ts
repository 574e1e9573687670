import { AsyncResource } from 'node:async_hooks';
import { waitAtMost } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';

/** A service that hangs must not keep the user waiting. */
const longestWaitMs = 10_000;

/** Starts the services that only agents use, as soon as one needs them. */
export class TurnServices {
  #start: (() => Promise<void>) | undefined;
  #started: Promise<void> | undefined;

  /** Sets how the services start. */
  provide(start: () => Promise<void>): Dispose {
    // The services outlive the turn that starts them, so they must not inherit its identity.
    this.#start = AsyncResource.bind(start);
    return () => {
      this.#start = undefined;
      this.#started = undefined;
    };
  }

  /** Resolves when the services have started, or when that takes unusually long. The first call starts them. */
  async whenStarted(): Promise<void> {
    if (this.#start) this.#started ??= waitAtMost(longestWaitMs, this.#start());
    await this.#started;
  }
}

export const turnServices = new TurnServices();
