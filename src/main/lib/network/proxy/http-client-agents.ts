import type { Agent } from 'node:http';
import { HttpProxyAgent } from 'http-proxy-agent';
import { HttpsProxyAgent } from 'https-proxy-agent';
import { SocksProxyAgent } from 'socks-proxy-agent';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isSocksProxy, parseProxyUrl } from '../transport/proxy-address.ts';
import { type EffectiveProxy, getEffectiveProxy, type ProxySnapshot } from './proxy-snapshot.ts';

/** The settings of an HTTP client that is built on `node:http` and so ignores the network runtime. */
export interface HttpClientDefaults {
  httpAgent?: Agent;
  httpsAgent?: Agent;
  /** False keeps the client from reading the proxy variables itself. */
  proxy?: unknown;
}

interface FollowOptions {
  effectiveProxy?: EffectiveProxy;
  platform?: string;
  log?: CategoryLogger;
}

/** Returns the agents that lead such a client through the proxy, or none if there is no valid one. */
export function createHttpClientAgents(
  { proxyUrl }: ProxySnapshot,
  log: CategoryLogger,
): HttpClientDefaults | undefined {
  if (!proxyUrl) return undefined;
  try {
    const proxy = parseProxyUrl(proxyUrl);
    if (!isSocksProxy(proxy)) {
      return { httpAgent: new HttpProxyAgent(proxy), httpsAgent: new HttpsProxyAgent(proxy) };
    }
    const agent = new SocksProxyAgent(proxy);
    return { httpAgent: agent, httpsAgent: agent };
  } catch (error) {
    log.warn('Failed to create proxy agents; SDK requests stay direct', error);
    return undefined;
  }
}

/**
 * Keeps an SDK's HTTP client on the application's proxy until disposed. `loadDefaults` returns the shared
 * defaults of each module form of the client, because its CommonJS and ES modules have separate ones.
 */
export async function followProxyInHttpClient(
  loadDefaults: () => Promise<HttpClientDefaults[]>,
  {
    effectiveProxy = getEffectiveProxy(),
    platform = process.platform,
    log = createCategoryLogger('Proxy'),
  }: FollowOptions = {},
): Promise<Dispose> {
  if (platform === 'openharmony') return () => {};
  const clients = await loadDefaults().catch((error: unknown) => {
    log.warn('Failed to load the HTTP client; SDK requests keep their own proxy behaviour', error);
    return [];
  });
  const apply = (snapshot: ProxySnapshot): void => {
    const { httpAgent, httpsAgent } = createHttpClientAgents(snapshot, log) ?? {};
    for (const client of clients) Object.assign(client, { httpAgent, httpsAgent, proxy: false });
  };
  apply(effectiveProxy.current);
  return effectiveProxy.onChange(apply);
}
