import { lookup } from 'node:dns';
import { type Dispatcher, EnvHttpProxyAgent } from 'undici';
import {
  assertPublicHost,
  isPublicWebAddress,
  publicLookup,
  refuseAddress,
} from '#platform/sandbox-network/public-address.ts';
import { followRedirects } from '#platform/system/follow-redirects.ts';
import { applicationProxyHeader } from '#shared/address-map.ts';
import type { Call } from './call.ts';

/** Few proxies lead back into the user's own network. */
const localNetwork = /^(?:10|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.[\d.]+$/;

const maxResponseBytes = 32 * 1024 ** 2;

/**
 * Connects to other servers through the proxy that the application names in its request, and directly to those in the
 * local network.
 */
export class Connections {
  /** Hold one dispatcher for each proxy that the application has used. */
  readonly #dispatchers = new Map<string | undefined, Dispatcher>();
  readonly #publicDispatchers = new Map<string | undefined, Dispatcher>();

  /** Returns the dispatcher for a request to `url`, which `call` has asked for. */
  by({ headers }: Pick<Call, 'headers'>, url: string | URL): Dispatcher {
    const isLocal = localNetwork.test(new URL(url).hostname);
    return this.#through(isLocal ? '' : proxyOf(headers));
  }

  /** Returns a `fetch` that connects in the same way. Reading a response fails after `maxBytes`. */
  fetchBy(call: Pick<Call, 'headers'>, maxBytes = maxResponseBytes): typeof fetch {
    return async (input, init) => {
      const dispatcher = this.by(call, input instanceof Request ? input.url : input);
      // The standard options type has no `dispatcher` field.
      return limitBody(await fetch(input, { ...init, dispatcher } as RequestInit), maxBytes);
    };
  }

  /** Requests a page that others may have named. It and each address that it redirects to must be public. */
  async fetchPublic(call: Pick<Call, 'headers'>, page: string, init: RequestInit) {
    const dispatcher = this.#through(proxyOf(call.headers), true);
    const options = { ...init, redirect: 'manual', dispatcher } as RequestInit;
    return followRedirects(page, async (address) => {
      const { host, hostname } = new URL(address);
      if (!isPublicWebAddress(address)) throw refuseAddress(host);
      await assertPublicHost(hostname, lookup);
      return limitBody(await fetch(address, options), maxResponseBytes);
    });
  }

  #through(proxy: string | undefined, isPublicOnly = false): Dispatcher {
    const dispatchers = isPublicOnly ? this.#publicDispatchers : this.#dispatchers;
    const known = dispatchers.get(proxy);
    if (known) return known;
    const dispatcher = new EnvHttpProxyAgent({
      // A second lookup could give other addresses than the one that was checked.
      connect: isPublicOnly ? { lookup: publicLookup(lookup) } : undefined,
      httpProxy: proxy,
      httpsProxy: proxy,
      // A server on this computer is never behind the proxy.
      noProxy: `localhost,127.0.0.1,::1,${process.env.no_proxy ?? process.env.NO_PROXY ?? ''}`,
      // Models can be slow to answer, so the callers limit the time themselves.
      headersTimeout: 0,
      bodyTimeout: 0,
    });
    dispatchers.set(proxy, dispatcher);
    return dispatcher;
  }
}

function proxyOf(headers: Call['headers']): string | undefined {
  return headers[applicationProxyHeader]?.toString();
}

/** Counts the unpacked bytes. A few kilobytes can unpack to more than the memory holds. */
function limitBody(response: Response, maxBytes: number): Response {
  if (!response.body) return response;
  let total = 0;
  const limit = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      total += chunk.length;
      if (total > maxBytes) throw new Error('The response is too large');
      controller.enqueue(chunk);
    },
  });
  return new Response(response.body.pipeThrough(limit), response);
}
