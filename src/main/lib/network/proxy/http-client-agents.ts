import type { Agent } from 'node:http';
import { HttpProxyAgent } from 'http-proxy-agent';
import { HttpsProxyAgent } from 'https-proxy-agent';
import { SocksProxyAgent } from 'socks-proxy-agent';
import type { CategoryLogger } from '#shared/logger.ts';
import { isSocksProxy, parseProxyUrl } from '../transport/proxy-address.ts';
import type { ProxySnapshot } from './proxy-snapshot.ts';

/** The settings of an HTTP client that is built on `node:http` and so ignores the network runtime. */
export interface HttpClientDefaults {
  httpAgent?: Agent;
  httpsAgent?: Agent;
  /** False keeps the client from reading the proxy variables itself. */
  proxy?: unknown;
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
