import type { CategoryLogger } from '#shared/logger.ts';
import { describeProxy } from './proxy-address.ts';
import { connectToProxy } from './tcp-check.ts';

const REPROBE_INTERVAL_MS = 10_000;
const REPROBE_TIMEOUT_MS = 2000;

/** Tracks whether one system proxy is down, and polls it until it is back. */
export class ProxySuspicion {
  readonly #proxy: URL;
  readonly #log: CategoryLogger;
  #state: { since: number; failedProbes: number; timer: NodeJS.Timeout } | undefined;
  #isDisposed = false;

  constructor({ proxy, log }: { proxy: URL; log: CategoryLogger }) {
    this.#proxy = proxy;
    this.#log = log;
  }

  get isSuspected(): boolean {
    return this.#state !== undefined;
  }

  /** Checks the proxy after a failed request. Returns true, and suspects it, if nothing listens there. */
  async confirmUnreachable(): Promise<boolean> {
    if (!this.#state && !(await this.#isReachable())) this.#markProxySuspectedNow();
    return this.isSuspected;
  }

  /** Returns whether the proxy is usable, and ends the suspicion if so. */
  async runProxyHealthProbe(): Promise<boolean> {
    const state = this.#state;
    if (!state) return true;
    const isReachable = await this.#isReachable();
    if (state !== this.#state) return isReachable;
    if (!isReachable) {
      state.failedProbes += 1;
      return false;
    }
    this.#forget();
    this.#log.info('Proxy reachable again, restoring proxy routing', {
      proxy: describeProxy(this.#proxy),
      failedProbes: state.failedProbes,
      suspectedMs: Date.now() - state.since,
    });
    return true;
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#forget();
  }

  #markProxySuspectedNow(): void {
    if (this.#state || this.#isDisposed) return;
    const timer = setInterval(() => void this.runProxyHealthProbe(), REPROBE_INTERVAL_MS).unref();
    this.#state = { since: Date.now(), failedProbes: 0, timer };
    this.#log.warn('Proxy listener unreachable, routing requests direct until proxy recovers', {
      proxy: describeProxy(this.#proxy),
      intervalMs: REPROBE_INTERVAL_MS,
    });
  }

  #forget(): void {
    clearInterval(this.#state?.timer);
    this.#state = undefined;
  }

  #isReachable(): Promise<boolean> {
    return connectToProxy(this.#proxy.href, REPROBE_TIMEOUT_MS).then(
      () => true,
      () => false,
    );
  }
}
