import type * as z from 'zod';
import type { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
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

interface Deps {
  createSession: () => Pick<NuvikWorkApiSession, 'request'>;
  getClientHeaders: (appModeId: string | undefined) => Record<string, string>;
}

/** Sends requests to the connector hub, and lets none of them outlive the operation that started it. */
export class HubRequests {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async requestAt(path: string, options: HubRequest): Promise<unknown> {
    const { method = 'GET', query, json, signal, appModeId, recoverUnauthorized } = options;
    const scope = getChatIdentityScope();
    const assertCurrent = (): void => {
      signal?.throwIfAborted();
      options.assertCurrent();
      if (scope) assertLocalIdentityScope(scope);
    };
    assertCurrent();
    const headers = this.#deps.getClientHeaders(appModeId);
    const { data } = await this.#deps
      .createSession()
      .request(
        { method, path, query, json, headers, signal },
        { beforeSend: assertCurrent, recoverUnauthorized },
      );
    assertCurrent();
    return data;
  }

  /** Throws if the answer does not have the declared form. */
  async requestJson<Result>(
    path: string,
    schema: z.ZodType<Result>,
    options: HubRequest,
  ): Promise<Result> {
    return schema.parse(await this.requestAt(path, options));
  }
}
