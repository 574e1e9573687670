import { isIP } from 'node:net';
import { type NetworkFetch, NETWORK_RUNTIME_NO_REPLAY } from '#main/lib/network/request-options.ts';
import {
  getPublicConnections,
  isPublicAddress,
} from '#main/lib/permissions/hooks/hook-endpoint.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';

const LINK_PREVIEW_USER_AGENT = 'Mozilla/5.0 (compatible; NuvikWork link preview)';
const maxRedirects = 5;

/** Returns whether a URL names a public web host. What a host name resolves to is checked on connecting. */
export function isSafeHttpUrlForFetch(url: string): boolean {
  if (!URL.canParse(url.trim())) return false;
  const { protocol, username, password, hostname } = new URL(url.trim());
  if (!/^https?:$/.test(protocol) || username || password || isLoopbackHost(hostname)) return false;
  const host = hostname.replaceAll(/^\[|\]$/g, '');
  return !isIP(host) || isPublicAddress(host);
}

/** Fetches a public address without credentials. Redirects are followed here, so that every hop is checked. */
export async function fetchPublic(
  fetch: NetworkFetch,
  url: string,
  accept: string,
  signal: AbortSignal,
): Promise<{ response: Response; url: string } | undefined> {
  let current = url;
  for (let hop = 0; hop <= maxRedirects && isSafeHttpUrlForFetch(current); hop += 1) {
    const response = await fetch(current, {
      signal,
      redirect: 'manual',
      credentials: 'omit',
      headers: { Accept: accept, 'User-Agent': LINK_PREVIEW_USER_AGENT },
      dispatcher: getPublicConnections(),
      [NETWORK_RUNTIME_NO_REPLAY]: true,
    });
    if (response.ok) return { response, url: current };
    await response.body?.cancel();
    const location = response.headers.get('location');
    if (response.status >= 400 || !location) return undefined;
    current = new URL(location, current).href;
  }
  return undefined;
}

/** Reads a page up to the end of its head or to `limit` bytes. */
export async function readLimitedText(response: Response, limit: number): Promise<string> {
  if (!response.body) return (await response.text()).slice(0, limit);
  const decoder = new TextDecoder();
  let text = '';
  let size = 0;
  for await (const chunk of response.body) {
    text += decoder.decode(chunk, { stream: true });
    size += chunk.length;
    if (size >= limit || text.includes('</head')) break;
  }
  return text;
}
