import { AuthError } from '#main/auth/auth-error.ts';
import type { NuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import {
  type ApiRequest,
  type ApiResponse,
  sendApiRequest,
} from '#main/lib/config/product-api/send-request.ts';
import { ApiHttpError, requestIdOf } from './api-http-error.ts';

/** Where a session gets its tokens; the account manager is one. */
export interface TokenSource {
  ensureFreshAccessToken(options: { signal?: AbortSignal }): Promise<string | null>;
  /** Another token than the refused one, or null if there is none to be had. */
  recoverAccessTokenFromUnauthorized(context: UnauthorizedContext): Promise<string | null>;
}

export interface UnauthorizedContext {
  rejectedToken: string;
  /** The sign-in in whose name the request was made, if it must not go on in another. */
  expectedSessionGeneration?: number;
  signal?: AbortSignal;
}

interface ApiSessionDeps {
  config: NuvikWorkApiConfig;
  fetchImpl: typeof globalThis.fetch;
  resolveAuthManager: () => TokenSource;
}

export interface ApiRequestOptions {
  /** Called before each time the request leaves. What it throws stops the request for good. */
  beforeSend?: () => void;
  /** False: a refused token is a failure like any other. */
  recoverUnauthorized?: boolean;
  /** Hears an answer that is no success, before the request fails with it. */
  onResponseFailure?: (response: ApiResponse) => void;
}

export interface ApiAnswer {
  status: number;
  data: unknown;
  requestId: string | undefined;
}

/** Asks the product's API as the signed-in account. Make one for each request or short-lived client. */
export class NuvikWorkApiSession {
  readonly #deps: ApiSessionDeps;

  constructor(deps: ApiSessionDeps) {
    this.#deps = deps;
  }

  async request(request: ApiRequest, options: ApiRequestOptions = {}): Promise<ApiAnswer> {
    const tokens = this.#deps.resolveAuthManager();
    const { signal } = request;
    const token = await tokens.ensureFreshAccessToken({ signal });
    if (!token) throw new AuthError('UNAUTHORIZED', 'Nobody is signed in');

    let response = await this.#send(request, options, token);
    if (response.status === 401 && options.recoverUnauthorized !== false) {
      const context = { rejectedToken: token, signal };
      const recovered = await tokens.recoverAccessTokenFromUnauthorized(context);
      if (recovered) response = await this.#send(request, options, recovered);
    }

    const { status, headers, data } = response;
    if (status < 200 || status > 299) {
      options.onResponseFailure?.(response);
      throw new ApiHttpError(response);
    }
    return { status, data, requestId: requestIdOf(headers) };
  }

  #send(
    request: ApiRequest,
    { beforeSend }: ApiRequestOptions,
    token: string,
  ): Promise<ApiResponse> {
    const { config, fetchImpl } = this.#deps;
    const headers = { ...request.headers, Authorization: `Bearer ${token}` };
    return sendApiRequest({ ...request, headers }, config, async (input, init) => {
      beforeSend?.();
      return fetchImpl(input, init);
    });
  }
}
