import {
  createServiceClient,
  dataEnvelope,
  type ServiceClientOptions,
} from '#main/auth/api/service-client.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import { toMarketplaceError } from './marketplace-api-error.ts';

interface Deps extends Pick<ServiceClientOptions, 'createSession' | 'getClientHeaders'> {
  /** Returns the service's base URL. May throw if none is configured. */
  baseUrl: () => string;
}

/** Reads and writes JSON records of a market's service. Throws `MarketplaceApiHttpError` for an error status. */
export class MarketplaceApiClient {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the absolute URL of a path below the base URL. */
  resolveUrl(path: string): string {
    return `${this.#deps.baseUrl().replace(/(?<!\/)\/+$/, '')}${path}`;
  }

  get(path: string, query?: ApiRequest['query'], assertCurrent?: () => void): Promise<unknown> {
    return this.#send(this.#deps.baseUrl(), { method: 'GET', path, query }, assertCurrent);
  }

  getUrl(url: string, assertCurrent?: () => void): Promise<unknown> {
    const { origin, pathname } = new URL(url);
    return this.#send(origin, { method: 'GET', path: pathname }, assertCurrent);
  }

  post(path: string, json: unknown, assertCurrent?: () => void): Promise<unknown> {
    return this.#send(this.#deps.baseUrl(), { method: 'POST', path, json }, assertCurrent);
  }

  async #send(baseUrl: string, request: ApiRequest, assertCurrent?: () => void): Promise<unknown> {
    const client = createServiceClient({
      ...this.#deps,
      baseUrl,
      envelope: dataEnvelope,
      errorCodes: toMarketplaceError,
    });
    return (await client.send({ ...request, assertCurrent })).data;
  }
}
