import { AuthError } from '#main/auth/auth-error.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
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
  /** Sends the request without a token if nobody is signed in. */
  allowAnonymous?: boolean;
  /** Returns a 304 answer instead of failing. */
  acceptNotModified?: boolean;
  /** Throws `IDENTITY_SCOPE_STALE` if the account's session ends before the answer arrives. */
  stayInSession?: boolean;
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
    if (!token && !options.allowAnonymous) {
      // If the caller's identity is gone, its guard has the more precise error.
      options.beforeSend?.();
      throw new AuthError('UNAUTHORIZED', 'identity is unavailable');
    }

    const getSession = () => tokens.getIdentityScopeStatus?.().sessionGeneration;
    const session = getSession();
    const send = (current: string | null) => this.#send(request, options, current);
    const response =
      token && options.recoverUnauthorized !== false
        ? await sendWithTokenRecovery(tokens, token, send, signal)
        : await send(token);
    if (options.stayInSession && getSession() !== session) {
      throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
    }

    const { status, headers, data } = response;
    const isAccepted = status === 304 && options.acceptNotModified;
    if (!isAccepted && (status < 200 || status > 299)) {
      options.onResponseFailure?.(response);
      throw new ApiHttpError(response);
    }
    return { status, headers, data, requestId: requestIdOf(headers) };
  }

  #send(
    request: ApiRequest,
    { beforeSend }: ApiRequestOptions,
    token: string | null,
  ): Promise<ApiResponse> {
    const { config, fetchImpl } = this.#deps;
    const headers = { ...request.headers, ...(token && { Authorization: `Bearer ${token}` }) };
    return sendApiRequest({ ...request, headers }, config, async (input, init) => {
      beforeSend?.();
      return fetchImpl(input, init);
    });
  }
}

/** A response, or what was read of one. */
interface Answer {
  status: number;
  body?: { cancel(): Promise<void> } | null;
}

/** Sends a request, and once more with a new credential if the server rejects the first and `renew` returns one. */
export async function sendWithRenewal<Credential, Received extends Answer>(
  credential: Credential,
  send: (credential: Credential) => Promise<Received>,
  renew: () => Promise<Credential | null | undefined>,
): Promise<Received> {
  const answer = await send(credential);
  if (answer.status !== 401) return answer;
  const renewed = await renew();
  if (!renewed) return answer;
  await answer.body?.cancel();
  return send(renewed);
}

/** Works like `sendWithRenewal`, with the account's token. The second request stays within the session of the first. */
export function sendWithTokenRecovery<Received extends Answer>(
  tokens: Pick<TokenSource, 'recoverAccessTokenFromUnauthorized' | 'getIdentityScopeStatus'>,
  token: string,
  send: (token: string) => Promise<Received>,
  signal?: AbortSignal,
): Promise<Received> {
  const session = tokens.getIdentityScopeStatus?.();
  return sendWithRenewal(token, send, () =>
    tokens.recoverAccessTokenFromUnauthorized({
      rejectedToken: token,
      expectedSessionGeneration: session?.sessionGeneration,
      expectedIdentityVersion: session?.identityVersion,
      signal,
    }),
  );
}

/** Returns a source of one token that is never refreshed, for verifying it before it is adopted. */
export function fixedToken(token: string): TokenSource {
  return {
    ensureFreshAccessToken: async () => token,
    recoverAccessTokenFromUnauthorized: async () => null,
  };
}
