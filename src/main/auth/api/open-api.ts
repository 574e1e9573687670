import { toAuthError } from '#main/auth/account-service.ts';
import { AuthError } from '#main/auth/auth-error.ts';
import type { OpenApiSessionContext } from '#main/auth/signed-in-account.ts';
import type { NuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { fixedToken, NuvikWorkApiSession, type TokenSource } from './api-session.ts';

interface OpenApiDeps {
  session: () => OpenApiSessionContext;
  createConfig: (baseUrl: string) => NuvikWorkApiConfig;
  fetch: NetworkFetch;
  log: CategoryLogger;
}

export interface OpenApiRequest {
  /** Names the request in logs and errors. */
  operation: string;
  method: string;
  /** May have a query. */
  path: string;
  token: string;
  body?: unknown;
  idempotencyKey?: string;
  /** Logs the summary that this function makes of the response. The response itself may hold secrets. */
  logResponse?: (body: unknown) => object;
  timeoutMs?: number;
  signal?: AbortSignal;
}

/** Sends JSON requests to the API that the signed-in account belongs to. */
export class OpenApi {
  readonly #deps: OpenApiDeps;

  constructor(deps: OpenApiDeps) {
    this.#deps = deps;
  }

  get session(): OpenApiSessionContext {
    return this.#deps.session();
  }

  /** Returns the parsed body. Throws `AuthError`, with the code `UNAUTHORIZED` if the token is rejected. */
  async openApiJsonRequest(request: OpenApiRequest): Promise<unknown> {
    const { operation, method, path, token, body, idempotencyKey, logResponse, signal } = request;
    const { apiOrigin } = this.session;
    if (!apiOrigin) throw new AuthError('UNAUTHORIZED', 'identity is unavailable', { operation });
    const config = this.#deps.createConfig(apiOrigin);
    const session = new NuvikWorkApiSession({
      config: { ...config, timeoutMs: request.timeoutMs ?? config.timeoutMs },
      // The session limits the whole request. The HTTP library would check its own limit twice a second.
      fetchImpl: (input, init) => this.#deps.fetch(input, { ...init, dovriRequestTimeoutMs: 0 }),
      resolveAuthManager: () => fixedToken(token),
    });
    const headers = idempotencyKey ? { 'Idempotency-Key': idempotencyKey } : undefined;
    try {
      const { data } = await session.request({ method, path, json: body, headers, signal });
      if (logResponse) this.#deps.log.debug(`${operation} response`, logResponse(data));
      return data;
    } catch (error) {
      signal?.throwIfAborted();
      throw toAuthError(error, operation);
    }
  }
}

/** Returns the fields of an adapter endpoint's response, which may be wrapped in a `data` envelope. */
export function unwrapAdapterResponse(response: unknown): Record<string, unknown> {
  if (!isRecord(response)) return {};
  return isRecord(response.data) ? response.data : response;
}

/** Runs `call` with a fresh token, and once more with a new one if the server rejects it. */
export async function withAccessToken<Result>(
  tokens: TokenSource,
  call: (token: string) => Promise<Result>,
): Promise<Result> {
  const token = await tokens.ensureFreshAccessToken({});
  if (!token) throw new AuthError('UNAUTHORIZED', 'identity is unavailable');
  return retryUnauthorized(tokens, token, call);
}

/** Like `withAccessToken`, for a caller that has obtained the token itself. */
export async function retryUnauthorized<Result>(
  tokens: TokenSource,
  token: string,
  call: (token: string) => Promise<Result>,
): Promise<Result> {
  try {
    return await call(token);
  } catch (error) {
    if (!hasErrorCode(error, 'UNAUTHORIZED')) throw error;
    const recovered = await tokens.recoverAccessTokenFromUnauthorized({ rejectedToken: token });
    if (!recovered) throw error;
    return call(recovered);
  }
}
