import { validateProxyUrl } from '#shared/proxy-setting.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  closeRoute,
  createProxyRoute,
  fetchByRoute,
  type ProxyRoute,
} from '../worker-kit/proxied-fetch.ts';
import type { WorkerFetch } from './auth/token-endpoint.ts';

export interface WorkerProxySnapshot {
  source: string;
  proxyUrl?: string;
  noProxy?: string;
  reason?: string;
}

/** Keeps the worker's requests on the application's proxy. */
export class GoogleWorkerProxy {
  readonly #log: CategoryLogger;
  #route: ProxyRoute = { mode: 'direct' };
  #latest: WorkerProxySnapshot | undefined;

  constructor({ log }: { log: CategoryLogger }) {
    this.#log = log;
  }

  /** Every request of the worker goes through this. */
  readonly fetch: WorkerFetch = async (url, init) => fetchByRoute(this.#route, url, init);

  /** Throws if the URL is invalid, so that nothing leaves by another route than the user wants. */
  async applyGoogleWorkerProxy(snapshot: WorkerProxySnapshot): Promise<object> {
    this.#latest = snapshot;
    const { source, noProxy, reason } = snapshot;
    const proxyUrl = snapshot.proxyUrl?.trim();
    const hasNoProxy = Boolean(noProxy);
    if (!proxyUrl) {
      this.#replaceRoute({ mode: 'direct', noProxy });
      this.#log.info('Google worker proxy cleared', { source, reason, hasNoProxy });
      return { success: true, source: 'direct', hasProxy: false };
    }
    const { error } = validateProxyUrl(proxyUrl);
    if (error) throw new Error(`The proxy address is invalid: ${error}`);
    const unsupportedBodyError = 'Unsupported Google SOCKS request body type';
    const route = await createProxyRoute(proxyUrl, { noProxy, unsupportedBodyError });
    // The first proxy of a kind loads its library, and a later snapshot may overtake that.
    if (this.#latest === snapshot) this.#replaceRoute(route);
    else closeRoute(route);
    const { protocol, port } = new URL(proxyUrl);
    const scheme = protocol.slice(0, -1);
    this.#log.info('Google worker proxy applied', { source, reason, scheme, port, hasNoProxy });
    return { success: true, source, hasProxy: true, scheme };
  }

  #replaceRoute(route: ProxyRoute): void {
    closeRoute(this.#route);
    this.#route = route;
  }
}
