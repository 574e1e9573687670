import type * as z from 'zod';
import {
  createServiceClient,
  type ServiceClient,
  type ServiceClientOptions,
  type ServiceRequest,
} from '#main/auth/api/service-client.ts';
import type { PublicConnectorMarketContext } from '#main/lib/extensions/skill-hub/market-context.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';

export type MarketContext = Pick<PublicConnectorMarketContext, 'code' | 'assertCurrent'>;

export interface HubRequest extends Partial<
  Pick<ApiRequest, 'method' | 'query' | 'json' | 'signal'>
> {
  appModeId?: string;
  /** Throws once the operation is outdated. */
  assertCurrent: () => void;
  /** If false, a refused account token fails the request. */
  recoverUnauthorized?: boolean;
}

interface Deps extends Pick<ServiceClientOptions, 'baseUrl' | 'createSession'> {
  getClientHeaders: (appModeId: string | undefined) => Record<string, string>;
}

/** Sends requests to the connector hub, and lets none of them outlive the operation that started it. */
export class HubRequests {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async requestAt(path: string, options: HubRequest): Promise<unknown> {
    return (await this.#client(options).send(toRequest(path, options))).data;
  }

  /** Throws if the answer does not have the declared form. */
  requestJson<Result>(
    path: string,
    schema: z.ZodType<Result>,
    options: HubRequest,
  ): Promise<Result> {
    return this.#client(options).call(toRequest(path, options), schema);
  }

  #client({ appModeId }: HubRequest): ServiceClient {
    const { getClientHeaders, ...service } = this.#deps;
    return createServiceClient({ ...service, getClientHeaders: () => getClientHeaders(appModeId) });
  }
}

function toRequest(path: string, { method = 'GET', ...request }: HubRequest): ServiceRequest {
  const { query, json, signal, assertCurrent, recoverUnauthorized } = request;
  return { method, path, query, json, signal, assertCurrent, recoverUnauthorized };
}
