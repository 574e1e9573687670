import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';

/** Returns the current identity ticket. Throws when the flow is no longer current. */
export type TicketReader = () => string | undefined;

interface TokenRequest {
  headers: Record<string, string>;
  body: URLSearchParams;
  signal?: AbortSignal;
}

export const identityTicketHeader = 'x-nuvikwork-identity-ticket';
const followedStatuses = new Set([301, 302, 303, 307, 308]);
const maxRedirects = 5;

/** Returns whether secrets may be sent to the address: over https, or to this machine. */
export function isSecureEndpoint(address: string | URL): boolean {
  if (!URL.canParse(address.toString())) return false;
  const { protocol, hostname } = new URL(address);
  return protocol === 'https:' || (protocol === 'http:' && isLoopbackHost(hostname));
}

/**
 * Posts a token request and follows its redirects. The body holds secrets, so it never goes from https to http,
 * and over http only to this machine. Credentials in headers stay with their origin.
 */
export async function fetchTokenWithTicketRedirects(
  address: string | URL,
  { headers: given, body: form, signal }: TokenRequest,
  readTicket: TicketReader,
  fetch: NetworkFetch,
): Promise<Response> {
  const headers = new Headers(given);
  let url = new URL(address);
  let body: string | undefined = form.toString();
  for (let followed = 0; ; followed++) {
    const method = body === undefined ? 'GET' : 'POST';
    const response = await fetch(url, { method, headers, body, redirect: 'manual', signal });
    const location = response.headers.get('location');
    if (!followedStatuses.has(response.status) || location === null) return response;
    await response.body?.cancel();
    if (followed === maxRedirects) throw new TypeError('OAuth token redirect limit exceeded');
    const target = resolveRedirect(location, url);
    const isSameOrigin = target.origin === url.origin;
    const ticket = readTicket();
    if (!isSameOrigin || ticket !== headers.get(identityTicketHeader)) {
      headers.delete(identityTicketHeader);
    }
    if (!isSameOrigin) headers.delete('authorization');
    if ([301, 302, 303].includes(response.status)) {
      body = undefined;
      headers.delete('content-type');
    }
    url = target;
  }
}

function resolveRedirect(location: string, from: URL): URL {
  // Headers arrive as bytes, one for each character.
  const address = Buffer.from(location, 'latin1').toString('utf8');
  const target = URL.canParse(address, from.href) ? new URL(address, from) : undefined;
  const isAllowed =
    target &&
    isSecureEndpoint(target) &&
    !target.username &&
    !target.password &&
    !(from.protocol === 'https:' && target.protocol === 'http:');
  if (!isAllowed) throw new TypeError('Invalid OAuth token redirect target');
  return target;
}
