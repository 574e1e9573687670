import { whenLocalServicesReady } from '#main/lib/network/transport/address-map.ts';
import { whenFirstDrawn } from '#main/lib/system/lifecycle/first-drawing.ts';
import type { StartupRunner } from '#main/lib/system/lifecycle/startup-tasks.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import type { RpcCall } from '#shared/rpc/channel.ts';

/** A service that waits for something, such as a program that hangs, must not keep the user waiting. */
const longestWaitMs = 10_000;

/**
 * Starts the core services after the first page. Loading one can block the process for some hundred milliseconds, in
 * which neither the browser nor the page gets an answer.
 */
export class CoreServices {
  #markStarted = (): void => {};
  /** Resolves when the services have started, or when that takes unusually long. */
  readonly started = new Promise<void>((resolve) => (this.#markStarted = resolve));

  async start(runner: Pick<StartupRunner, 'run'>): Promise<void> {
    await Promise.all([whenFirstDrawn(), whenLocalServicesReady()]);
    await waitAtMost(longestWaitMs, runner.run('core'));
    this.#markStarted();
  }

  /** Holds back what the user changes or sends until the services that take part in it have started. */
  async admit({ type, path }: Pick<RpcCall, 'type' | 'path'>): Promise<void> {
    if (type !== 'mutation' || path.startsWith('app.')) return;
    await (path.startsWith('auth.') ? whenLocalServicesReady() : this.started);
  }
}
