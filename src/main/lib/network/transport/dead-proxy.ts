import type { CategoryLogger } from '#shared/logger.ts';
import { connectTcp } from './connect-tcp.ts';
import { describeProxy, proxyEndpoint } from './proxy-address.ts';

interface Suspicion {
  proxy: URL;
  since: number;
  failedProbes: number;
  timer: NodeJS.Timeout;
}

const REPROBE_INTERVAL_MS = 15_000;
const REPROBE_TIMEOUT_MS = 2000;

/** Remembers that a proxy does not listen, and looks from time to time whether it does again. */
export class DeadProxyWatch {
  readonly #log: CategoryLogger;
  readonly #intervalMs: number;
  #suspicion: Suspicion | undefined;

  constructor({ log, intervalMs }: { log: CategoryLogger; intervalMs?: number }) {
    this.#log = log;
    this.#intervalMs = intervalMs ?? REPROBE_INTERVAL_MS;
  }

  isSuspected(): boolean {
    return this.#suspicion !== undefined;
  }

  async isListening(proxy: URL): Promise<boolean> {
    const { host, port } = proxyEndpoint(proxy);
    return connectTcp(host, port, REPROBE_TIMEOUT_MS).then(
      () => true,
      () => false,
    );
  }

  markProxySuspectedNow(proxy: URL): void {
    this.forget();
    const timer = setInterval(() => void this.runProxyHealthProbe(), this.#intervalMs).unref();
    this.#suspicion = { proxy, since: Date.now(), failedProbes: 0, timer };
    this.#log.warn('Proxy listener unreachable, routing requests direct until proxy recovers', {
      proxy: describeProxy(proxy),
      reprobeIntervalMs: this.#intervalMs,
    });
  }

  /** Whether the proxy can be used (again). */
  async runProxyHealthProbe(): Promise<boolean> {
    const suspicion = this.#suspicion;
    if (!suspicion) return true;
    const isListening = await this.isListening(suspicion.proxy);
    if (this.#suspicion !== suspicion) return isListening;
    if (!isListening) {
      suspicion.failedProbes += 1;
      return false;
    }
    this.forget();
    this.#log.info('Proxy reachable again, restoring proxy routing', {
      proxy: describeProxy(suspicion.proxy),
      failedProbes: suspicion.failedProbes,
      suspectedForMs: Date.now() - suspicion.since,
    });
    return true;
  }

  forget(): void {
    clearInterval(this.#suspicion?.timer);
    this.#suspicion = undefined;
  }
}
