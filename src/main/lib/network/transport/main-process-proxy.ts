import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isSocksProxy, parseProxyUrl } from './proxy-address.ts';

export interface BridgeSummary {
  active: boolean;
  sourceScheme?: string;
  listenHost?: string;
  listenPort?: number;
  error?: 'start_failed';
}

interface ActiveBridge {
  source: string;
  runtimeProxyUrl: string;
  summary: BridgeSummary;
  stop: () => void;
}

/** Manages the HTTP bridge that a SOCKS proxy needs. */
export class MainProcessProxy {
  readonly #log: CategoryLogger;
  readonly #changes = new KeyedMutex();
  #bridge: ActiveBridge | undefined;

  constructor({ log }: { log: CategoryLogger }) {
    this.#log = log;
  }

  /**
   * Returns the HTTP proxy to use for `proxyUrl`: the proxy itself or a bridge to it. Throws if the URL is
   * invalid.
   */
  configureBridge(
    proxyUrl: string | undefined,
  ): Promise<{ runtimeProxyUrl?: string; bridge: BridgeSummary }> {
    return this.#changes.run('bridge', async () => {
      const proxy = proxyUrl === undefined ? undefined : parseProxyUrl(proxyUrl);
      if (!proxy || !isSocksProxy(proxy)) {
        this.#stop();
        return { runtimeProxyUrl: proxy?.href, bridge: { active: false } };
      }
      if (this.#bridge?.source !== proxy.href) {
        this.#stop();
        this.#bridge = await this.#start(proxy);
      }
      const { runtimeProxyUrl, summary } = this.#bridge;
      return { runtimeProxyUrl, bridge: { ...summary } };
    });
  }

  async #start(proxy: URL): Promise<ActiveBridge> {
    // SOCKS proxies are rare, so the bridge loads on demand.
    const { bridgeHost, SocksHttpBridge } = await import('./socks-bridge.ts');
    const bridge = new SocksHttpBridge({ proxy, log: this.#log });
    const address = await bridge.start();
    const listenPort = Number(address.port);
    const sourceScheme = proxy.protocol.slice(0, -1);
    const summary = { active: true, sourceScheme, listenHost: bridgeHost, listenPort };
    this.#log.info('SOCKS HTTP bridge started', summary);
    return {
      source: proxy.href,
      runtimeProxyUrl: address.href,
      summary,
      stop: () => bridge.stop(),
    };
  }

  #stop(): void {
    this.#bridge?.stop();
    this.#bridge = undefined;
  }
}
