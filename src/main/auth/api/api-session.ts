import { AuthError } from '#main/auth/auth-error.ts';
import type { NuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import {
  type ApiRequest,
  type ApiResponse,
  sendApiRequest,
} from '#main/lib/config/product-api/send-request.ts';
import { ApiHttpError, requestIdOf } from './api-http-error.ts';

/** Supplies the tokens of a session. The account manager implements it. */
export interface TokenSource {
  ensureFreshAccessToken(options: { signal?: AbortSignal }): Promise<string | null>;
  /** Returns a token to replace the rejected one, or null if there is none. */
  recoverAccessTokenFromUnauthorized(context: UnauthorizedContext): Promise<string | null>;
  /** Identifies the current session, so that a request is repeated only within its own. */
  getIdentityScopeStatus?(): { sessionGeneration: number; identityVersion: number | null };
}

export interface UnauthorizedContext {
  rejectedToken: string;
  /** The session that the request was made in. It is not repeated in another. */
  expectedSessionGeneration?: number;
  expectedIdentityVersion?: number | null;
  signal?: AbortSignal;
}

interface ApiSessionDeps {
  config: NuvikWorkApiConfig;
  fetchImpl: typeof globalThis.fetch;
  resolveAuthManager: () => TokenSource;
}

export interface ApiRequestOptions {
  /** Called before each attempt. If it throws, the request fails without a retry. */
  beforeSend?: () => void;
  /** If false, a 401 fails the request without a refresh. */
  recoverUnauthorized?: boolean;
  /** Called with an error response before the request throws. */
  onResponseFailure?: (response: ApiResponse) => void;
}

export interface ApiResult {
  status: number;
  headers: Headers;
  data: unknown;
  requestId: string | undefined;
}

/** Calls the product API as the signed-in account. Create one per request or short-lived client. */
export class NuvikWorkApiSession {
  readonly #deps: ApiSessionDeps;

  constructor(deps: ApiSessionDeps) {
    this.#deps = deps;
  }

  async request(request: ApiRequest, options: ApiRequestOptions = {}): Promise<ApiResult> {
    const tokens = this.#deps.resolveAuthManager();
    const { signal } = request;
    const token = await tokens.ensureFreshAccessToken({ signal });
    if (!token) {
      // If the caller's identity is gone, its guard has the more precise error.
      options.beforeSend?.();
      throw new AuthError('UNAUTHORIZED', 'identity is unavailable');
    }

    const session = tokens.getIdentityScopeStatus?.();
    let response = await this.#send(request, options, token);
    if (response.status === 401 && options.recoverUnauthorized !== false) {
      const recovered = await tokens.recoverAccessTokenFromUnauthorized({
        rejectedToken: token,
        expectedSessionGeneration: session?.sessionGeneration,
        expectedIdentityVersion: session?.identityVersion,
        signal,
      });
      if (recovered) response = await this.#send(request, options, recovered);
    }

    const { status, headers, data } = response;
    if (status < 200 || status > 299) {
      options.onResponseFailure?.(response);
      throw new ApiHttpError(response);
    }
    return { status, headers, data, requestId: requestIdOf(headers) };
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

/** Returns a source of one token that is never refreshed, for verifying it before it is adopted. */
export function fixedToken(token: string): TokenSource {
  return {
    ensureFreshAccessToken: async () => token,
    recoverAccessTokenFromUnauthorized: async () => null,
  };
}
