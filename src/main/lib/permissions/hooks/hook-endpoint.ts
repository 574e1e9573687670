import { lookup } from 'node:dns';
import { isIP, type LookupFunction } from 'node:net';
import ipaddr from 'ipaddr.js';
import { Agent } from 'undici';
import { isAddressPrivate, isLoopbackHost } from '#main/lib/network/private-address.ts';
import { type NetworkFetch, NETWORK_RUNTIME_NO_REPLAY } from '#main/lib/network/request-options.ts';
import { getTrustedContext } from '#main/lib/network/tls-trust.ts';

const privateAddress = 'Hook URL resolves to a private or reserved address';

let publicConnections: Agent | undefined;

/**
 * Posts to an address that an organisation has named: on this computer or in the public network, never to
 * the devices around the user. Redirects are not followed.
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

function getPublicConnections(): Agent {
  publicConnections ??= new Agent({
    connect: { lookup: lookupPublic, secureContext: getTrustedContext() },
  });
  return publicConnections;
}

/** Whether it is on this computer. Names are checked again when their address is known. */
export function validateEndpoint(url: string): boolean {
  const { protocol, username, password, hostname } = URL.canParse(url) ? new URL(url) : noUrl;
  if (!/^https?:$/.test(protocol) || username || password) throw new Error('Invalid Hook URL');
  if (isLoopbackHost(hostname)) return true;
  const host = hostname.replace(/^\[|\]$/g, '');
  if (isIP(host) && !isPublicAddress(host)) throw new Error(privateAddress);
  return false;
}

const noUrl = { protocol: '', username: '', password: '', hostname: '' };

/** The connection goes to the very addresses that were checked, so a name cannot change in between. */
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
  // What is given out to the public begins with the bits 001.
  return address.range() === 'unicast' && address.parts[0]! >> 13 === 1;
}
