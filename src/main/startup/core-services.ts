import { setImmediate } from 'node:timers/promises';
import { whenFirstDrawn } from '#main/lib/system/lifecycle/first-drawing.ts';
import type { StartupRunner } from '#main/lib/system/lifecycle/startup-tasks.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import type { RpcCall } from '#shared/rpc/channel.ts';

/** A service that waits for something, such as a server that does not answer, must not keep others waiting. */
const longestStepMs = 100;
const longestWaitMs = 3000;

/**
 * Starts the core services without keeping the first page waiting, because loading them blocks its requests: one by
 * one while the browser starts, none while the page loads, and then all others.
 */
export class CoreServices {
  #markStarted = (): void => {};
  readonly #started = new Promise<void>((resolve) => (this.#markStarted = resolve));
  #drawn: Promise<void> | undefined;
  #isDrawn = false;

  start(runner: Pick<StartupRunner, 'run'>): void {
    void runner.run('core', (step) => this.#pauseAfter(step)).then(this.#markStarted);
  }

  /** Starts no further service until the first page is there. */
  pauseForPage(): void {
    this.#drawn = whenFirstDrawn().then(() => void (this.#isDrawn = true));
  }

  /** Holds back what the user changes or sends until the services that take part in it have started. */
  async admit({ type, path }: Pick<RpcCall, 'type' | 'path'>): Promise<void> {
    if (type === 'mutation' && !/^(app|auth)\./.test(path)) {
      await waitAtMost(longestWaitMs, this.#started);
    }
  }

  async #pauseAfter(step: Promise<unknown>): Promise<void> {
    if (this.#isDrawn) return setImmediate();
    await waitAtMost(longestStepMs, step);
    await this.#drawn;
  }
}
