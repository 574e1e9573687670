import type { ApiRequestOptions, ApiResult } from '#main/auth/api/api-session.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import { isRecord } from '#shared/json.ts';
import { toMarketplaceError } from './marketplace-api-error.ts';

interface Deps {
  /** Returns the service's base URL. May throw if none is configured. */
  baseUrl: () => string;
  /** Sends a request as the signed-in account. */
  request: (baseUrl: string, request: ApiRequest, options: ApiRequestOptions) => Promise<ApiResult>;
}

/** Reads and writes JSON records of a market's service. Throws `MarketplaceApiHttpError` for an error status. */
export class MarketplaceApiClient {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the absolute URL of a path below the base URL. */
  resolveUrl(path: string): string {
    return `${this.#deps.baseUrl().replace(/\/+$/, '')}${path}`;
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

  async #send(baseUrl: string, request: ApiRequest, beforeSend?: () => void): Promise<unknown> {
    try {
      const { data } = await this.#deps.request(baseUrl, request, { beforeSend });
      beforeSend?.();
      return isRecord(data) && isRecord(data.data) ? data.data : data;
    } catch (error) {
      throw toMarketplaceError(error);
    }
  }
}
