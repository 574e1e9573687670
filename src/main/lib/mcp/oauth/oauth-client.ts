import { registerClient } from '@modelcontextprotocol/client';
import { openLoopbackCallback } from '#main/auth/sign-in/loopback-callback.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { readCode } from './authorization-response.ts';
import { applyTokenClientAuthentication, chooseAuthMethod } from './client-authentication.ts';
import { type AuthorizationServer, findAuthorizationServer, tokenEndpointOf } from './discovery.ts';
import { createTokenRequestError, type TokenOperation } from './token-errors.ts';
import { exposeRefusal, type OAuthTokenResult, readTokenResponse } from './token-response.ts';
import {
  fetchTokenWithTicketRedirects,
  identityTicketHeader,
  isSecureEndpoint,
  type TicketReader,
} from './token-redirects.ts';

export interface OAuthClientConfig {
  /** The server whose metadata tells whether it requires OAuth. */
  mcpBaseUrl: string;
  /** "localhost" or "127.0.0.1". */
  callbackHost?: string;
  callbackPath?: string;
  /** The port of an earlier registration's callback. Defaults to any free port. */
  callbackPort?: number;
  /** Defaults to true. */
  includeResourceInTokenRequests?: boolean;
  /** The resource indicator of the server. */
  resource?: string;
  /** By default, redirects are followed where that is safe. */
  tokenRequestRedirect?: RequestRedirect;
  prepareIdentityTicket?: () => Promise<TicketReader>;
}

interface Callbacks {
  onStatus: (text: string) => void;
}

interface Deps {
  fetch: NetworkFetch;
  log: CategoryLogger;
  signal?: AbortSignal;
}

interface TokenRequestContext {
  clientId: string;
  refreshToken?: string;
  code?: string;
}

interface RegistrationRequest {
  server: AuthorizationServer;
  redirectUri: string;
  scope?: string;
}

/** The browser's return from the authorisation server. */
interface AuthorizationResponse {
  /** Throws if the sign-in was refused, or if another server has answered. */
  readCode: () => string;
  /** Shows the outcome to the user. The browser waits for it. */
  respond: (html: string) => void;
}

const clientName = 'NuvikWork';
const legacyClientName = 'DevizOvev';
const defaultCallbackPath = '/oauth/callback';
const tokenTimeoutMs = 60_000;

/** The OAuth client of one sign-in or refresh at one remote MCP server. */
export class VozudADiri {
  readonly #config: OAuthClientConfig;
  readonly #callbacks: Callbacks;
  readonly #deps: Deps;
  readonly #callbackHost: 'localhost' | '127.0.0.1';
  readonly #callbackPath: string;
  #callback: Awaited<ReturnType<typeof openLoopbackCallback>> | undefined;

  constructor(config: OAuthClientConfig, callbacks: Callbacks, deps: Deps) {
    const { callbackHost = 'localhost', callbackPath = defaultCallbackPath } = config;
    if (callbackHost !== 'localhost' && callbackHost !== '127.0.0.1') {
      throw invalidClient('OAuth callback host must be localhost or 127.0.0.1');
    }
    if (!/^\/[^?#\\]*$/.test(callbackPath)) {
      throw invalidClient(
        'OAuth callback path must be an absolute URL path without query, fragment, or backslash',
      );
    }
    this.#config = config;
    this.#callbacks = callbacks;
    this.#deps = deps;
    this.#callbackHost = callbackHost;
    this.#callbackPath = callbackPath;
  }

  /** The address to which the browser returns. */
  get redirectUri(): string {
    if (!this.#callback) throw invalidClient('The OAuth callback server is not running');
    return this.#callback.redirectUri;
  }

  /** Registers this application. Some servers know it only under its former name. */
  async registerClientWithLegacyFallback(request: RegistrationRequest) {
    const { onStatus } = this.#callbacks;
    try {
      onStatus(`Registering client as '${clientName}'...`);
      return await this.#registerClient(clientName, request);
    } catch {
      this.#deps.signal?.throwIfAborted();
      onStatus(
        `Registration as '${clientName}' failed, falling back to legacy client name '${legacyClientName}'...`,
      );
    }
    try {
      return await this.#registerClient(legacyClientName, request);
    } catch (error) {
      const message = error instanceof Error ? error.message : 'Unknown error';
      onStatus(`Client registration failed: ${message}`);
      throw error;
    }
  }

  async exchangeCodeForTokens(
    tokenEndpoint: string,
    code: string,
    codeVerifier: string,
    clientId: string,
    redirectUri = this.redirectUri,
    clientSecret?: string,
    authMethod?: string,
  ): Promise<OAuthTokenResult> {
    const params = new URLSearchParams({
      grant_type: 'authorization_code',
      code,
      redirect_uri: redirectUri,
      client_id: clientId,
      code_verifier: codeVerifier,
    });
    this.#addResource(params);
    const auth = applyTokenClientAuthentication(params, clientId, clientSecret, authMethod);
    const context = { clientId, code };
    return readTokenResponse(
      await this.postTokenRequest('exchange code for tokens', tokenEndpoint, params, auth, context),
    );
  }

  async refreshAccessToken(
    refreshToken: string,
    clientId: string,
    tokenEndpoint?: string,
    clientSecret?: string,
    authMethod?: string,
  ): Promise<OAuthTokenResult> {
    const endpoint = tokenEndpoint ?? tokenEndpointOf(await this.#findServer());
    if (authMethod === 'client_secret_post' && !clientSecret) {
      throw invalidClient('Missing OAuth client secret');
    }
    const params = new URLSearchParams({
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
      client_id: clientId,
    });
    const auth = applyTokenClientAuthentication(params, clientId, clientSecret, authMethod);
    this.#addResource(params);
    const context = { clientId, refreshToken };
    const result = await readTokenResponse(
      await this.postTokenRequest('refresh token', endpoint, params, auth, context),
    );
    return {
      ...result,
      refreshToken: result.refreshToken ?? refreshToken,
      refreshTokenRotated: result.refreshTokenReturned && result.refreshToken !== refreshToken,
    };
  }

  /** Starts the loopback server to which the browser returns. Call `close` when the flow ends. */
  async startServer(): Promise<{
    port: number;
    /** Waits for the callback with this state. */
    waitForCode: (
      state: string,
      server: AuthorizationServer,
      signal: AbortSignal,
    ) => Promise<AuthorizationResponse>;
  }> {
    try {
      this.#callback = await openLoopbackCallback(this.#callbackPath, {
        host: this.#callbackHost,
        port: this.#config.callbackPort,
      });
    } catch (cause) {
      const message = `Failed to start callback server: ${errorMessage(cause)}`;
      throw new CodedError('MCP_OAUTH_CLIENT_INVALID', { message, cause });
    }
    const callback = this.#callback;
    return {
      port: Number(new URL(callback.redirectUri).port),
      async waitForCode(state, { metadata }, signal) {
        const answer = await callback.receive(state, signal);
        return {
          readCode: () => readCode(answer.url.searchParams, metadata),
          respond: (html) => answer.respond(html),
        };
      },
    };
  }

  close(): void {
    this.#callback?.close();
    this.#callback = undefined;
  }

  /** Sends a token request. Throws an `OAuthTokenRequestError` without secrets if it is refused. */
  async postTokenRequest(
    operation: TokenOperation,
    tokenEndpoint: string,
    params: URLSearchParams,
    clientAuth: ReturnType<typeof applyTokenClientAuthentication>,
    { clientId, refreshToken, code }: TokenRequestContext,
  ): Promise<Response> {
    if (!isSecureEndpoint(tokenEndpoint)) {
      throw invalidClient('The OAuth token endpoint does not use https');
    }
    const { tokenRequestRedirect: redirect, prepareIdentityTicket } = this.#config;
    const headers: Record<string, string> = { ...clientAuth.headers, Accept: 'application/json' };
    const isTicketed = prepareIdentityTicket && /^https:\/\//i.test(tokenEndpoint);
    const readTicket: TicketReader = isTicketed ? await prepareIdentityTicket() : () => undefined;
    const ticket = readTicket();
    const isUsable = ticket !== undefined && /^[\w.-]+$/.test(ticket);
    if (isUsable) headers[identityTicketHeader] = ticket;
    const timeout = AbortSignal.timeout(tokenTimeoutMs);
    const { fetch } = this.#deps;
    const signal = this.#deps.signal ? AbortSignal.any([this.#deps.signal, timeout]) : timeout;
    // The platform would repeat the form with its secrets at any address that a redirect names.
    const response = await exposeRefusal(
      redirect === undefined || redirect === 'follow'
        ? await fetchTokenWithTicketRedirects(
            tokenEndpoint,
            { headers, body: params, signal },
            isUsable ? readTicket : () => undefined,
            fetch,
          )
        : await fetch(tokenEndpoint, {
            method: 'POST',
            headers,
            body: params.toString(),
            redirect,
            signal,
          }),
    );
    if (response.ok) return response;
    throw await createTokenRequestError(operation, tokenEndpoint, response, {
      clientId,
      refreshToken,
      secrets: [...clientAuth.secrets, code, ticket],
    });
  }

  #findServer(): Promise<AuthorizationServer> {
    return findAuthorizationServer(this.#config.mcpBaseUrl, undefined, this.#deps);
  }

  #registerClient(name: string, { server, redirectUri, scope }: RegistrationRequest) {
    const { metadata } = server;
    return registerClient(server.url, {
      metadata,
      scope,
      fetchFn: this.#deps.fetch,
      clientMetadata: {
        client_name: name,
        redirect_uris: [redirectUri],
        grant_types: ['authorization_code', 'refresh_token'],
        response_types: ['code'],
        token_endpoint_auth_method: chooseAuthMethod(metadata),
        application_type: 'native',
      },
    });
  }

  #addResource(params: URLSearchParams): void {
    const { resource, includeResourceInTokenRequests } = this.#config;
    if (resource && includeResourceInTokenRequests !== false) params.set('resource', resource);
  }
}

function invalidClient(message: string): CodedError {
  return new CodedError('MCP_OAUTH_CLIENT_INVALID', { message });
}
