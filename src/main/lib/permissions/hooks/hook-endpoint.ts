import { lookup } from 'node:dns';
import { isIP, type LookupFunction } from 'node:net';
import ipaddr from 'ipaddr.js';
import Agent from 'undici/lib/dispatcher/agent.js';
import { isAddressPrivate } from '#main/lib/network/private-address.ts';
import { type NetworkFetch, NETWORK_RUNTIME_NO_REPLAY } from '#main/lib/network/request-options.ts';
import { getTrustedContext } from '#main/lib/network/tls-trust.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';

const privateAddress = 'Hook URL resolves to a private or reserved address';

let publicConnections: Agent | undefined;

/**
 * Posts to a hook endpoint on the loopback interface or the public internet, never on the local network.
 * Redirects are not followed.
 */
export async function postToHook(
  fetch: NetworkFetch,
  url: string,
  request: { headers: Headers; body: string; signal: AbortSignal },
): Promise<Response> {
  const isLoopback = validateEndpoint(url);
  return fetch(url, {
    ...request,
    method: 'POST',
    [NETWORK_RUNTIME_NO_REPLAY]: true,
    ...(isLoopback ? { dovriLoopbackDirect: true } : { dispatcher: getPublicConnections() }),
  });
}

/** Returns an agent that refuses to connect to a host name with a private address. */
export function getPublicConnections(): Agent {
  publicConnections ??= new Agent({
    connect: { lookup: lookupPublic, secureContext: getTrustedContext() },
  });
  return publicConnections;
}

/**
 * Returns whether the endpoint is on the loopback interface. Throws for an invalid URL or a private address;
 * host names are checked when they are resolved.
 */
export function validateEndpoint(url: string): boolean {
  const { protocol, username, password, hostname } = URL.canParse(url) ? new URL(url) : noUrl;
  if (!/^https?:$/.test(protocol) || username || password) throw new Error('Invalid Hook URL');
  if (isLoopbackHost(hostname)) return true;
  const host = hostname.replace(/^\[|\]$/g, '');
  if (isIP(host) && !isPublicAddress(host)) throw new Error(privateAddress);
  return false;
}

const noUrl = { protocol: '', username: '', password: '', hostname: '' };

/**
 * Resolves a host to public addresses only. The connection uses the checked addresses, which defeats DNS
 * rebinding.
 */
const lookupPublic: LookupFunction = (hostname, options, callback) => {
  lookup(hostname, { ...options, all: true }, (error, addresses) => {
    const [first] = addresses ?? [];
    if (error || !first) return callback(error ?? new Error(privateAddress), '');
    if (!addresses.every(({ address }) => isPublicAddress(address))) {
      return callback(new Error(privateAddress), '');
    }
    if (options.all) callback(null, addresses);
    else callback(null, first.address, first.family);
  });
};

export function isPublicAddress(text: string): boolean {
  const address = ipaddr.process(text);
  if (address instanceof ipaddr.IPv4) return !isAddressPrivate(address.toString());
  // Global unicast addresses begin with the bits 001.
  return address.range() === 'unicast' && address.parts[0]! >> 13 === 1;
}
