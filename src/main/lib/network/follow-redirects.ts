import type { NetworkFetch, NetworkRequestInit } from './request-options.ts';

const maxRedirects = 5;

/** Follows redirects one by one, so that `fetch` checks every address. Throws if they do not end. */
export async function followRedirects(
  fetch: NetworkFetch,
  url: string,
  init?: NetworkRequestInit,
): Promise<Response> {
  let current = url;
  for (let count = 0; count <= maxRedirects; count += 1) {
    const response = await fetch(current, { ...init, redirect: 'manual' });
    const location = response.headers.get('location');
    if (response.status < 300 || response.status >= 400 || !location) return response;
    await response.body?.cancel();
    current = new URL(location, current).href;
  }
  throw new TypeError('The address redirects without end');
}
