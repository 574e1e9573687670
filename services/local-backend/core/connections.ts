import { type Dispatcher, EnvHttpProxyAgent } from 'undici';
import { applicationProxyHeader } from '#shared/address-map.ts';
import type { Call } from './call.ts';

/** Few proxies lead back into the user's own network. */
const localNetwork = /^(?:10|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.[\d.]+$/;

/** Connects to other servers through the proxy that the application names in its request. */
export class Connections {
  /** Holds one dispatcher for each proxy that the application has used. */
  readonly #dispatchers = new Map<string | undefined, Dispatcher>();

  by({ headers }: Pick<Call, 'headers'>): Dispatcher {
    return this.#through(headers[applicationProxyHeader]?.toString());
  }

  /** Returns a `fetch` that connects in this way, except to servers in the local network. */
  fetchBy(call: Pick<Call, 'headers'>): typeof fetch {
    return (input, init) => {
      const { hostname } = new URL(input instanceof Request ? input.url : input);
      const dispatcher = localNetwork.test(hostname) ? this.#through('') : this.by(call);
      // The standard options type has no `dispatcher` field.
      return fetch(input, { ...init, dispatcher } as RequestInit);
    };
  }

  #through(proxy: string | undefined): Dispatcher {
    const known = this.#dispatchers.get(proxy);
    if (known) return known;
    const dispatcher = new EnvHttpProxyAgent({
      httpProxy: proxy,
      httpsProxy: proxy,
      // A server on this computer is never behind the proxy.
      noProxy: `localhost,127.0.0.1,::1,${process.env.no_proxy ?? process.env.NO_PROXY ?? ''}`,
      // Models can be slow to answer, so the callers limit the time themselves.
      headersTimeout: 0,
      bodyTimeout: 0,
    });
    this.#dispatchers.set(proxy, dispatcher);
    return dispatcher;
  }
}
