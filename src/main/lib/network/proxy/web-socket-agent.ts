import type { Agent } from 'node:http';
import { Agent as HttpsAgent } from 'node:https';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import { isProxyBypassed } from '../bypass-list.ts';
import { createHttpClientAgents } from './http-client-agents.ts';
import { getTrustedContext } from '../tls-trust.ts';
import { readAddressMap } from '../transport/address-map.ts';
import { getCurrentProxySnapshot } from './proxy-snapshot.ts';

/**
 * Returns the agent that leads a WebSocket to this address through the user's proxy, if there is one, and trusts the
 * authorities that every TLS connection must trust. Ask again after `onEffectiveProxyChanged`. In development, the hosts
 * of the address map lead to the local services.
 */
export function getWebSocketAgent(address: string): Agent | undefined {
  const snapshot = getCurrentProxySnapshot();
  const url = new URL(address);
  const mapped = createMappedAgent(url);
  if (mapped) return mapped;
  const isDirect = isLoopbackHost(url.hostname) || isProxyBypassed(url, snapshot.noProxy);
  const proxied = isDirect
    ? undefined
    : createHttpClientAgents(snapshot, createCategoryLogger('Proxy'))?.httpsAgent;
  if (!/^(?:https|wss):$/.test(url.protocol)) return proxied;
  const agent = (proxied as HttpsAgent | undefined) ?? new HttpsAgent();
  // Agents add these options to each request's own. The proxy agents ignore them in their constructors.
  agent.options.secureContext = getTrustedContext();
  return agent;
}

function createMappedAgent({ protocol, hostname: servername }: URL): Agent | undefined {
  const map = readAddressMap(process.env);
  const port = map?.hosts[servername];
  if (!map || !port || protocol !== 'wss:') return undefined;
  const { certificateAuthority: ca, clientIdentity } = map;
  // These options replace those of the request.
  const target = { host: '127.0.0.1', port, servername };
  return new HttpsAgent({ ca, cert: clientIdentity, key: clientIdentity, ...target });
}
