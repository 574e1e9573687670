import * as oauth from 'oauth4webapi';
import * as z from 'zod';
import { AuthError } from '#main/auth/auth-error.ts';
import type { AuthGrant, AuthTokens, AuthUser } from '#main/auth/credential/credential.ts';
import { NETWORK_RUNTIME_NO_REPLAY, type NetworkFetch } from '#main/lib/network/request-options.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import type { BrowserLoginDeployment } from '#shared/profile/deployments.ts';
import { apiOriginOf, isIssuerOf, originsOf } from './login-origins.ts';
import { assertAnswered, toAuthError } from './oauth-failure.ts';

interface OAuthClientDeps {
  /** How people sign in to the active deployment. */
  deployment: () => BrowserLoginDeployment | undefined;
  fetch: NetworkFetch;
}

/** A sign-in that waits for its answer from the browser. */
export interface AuthorizationRequest {
  authUrl: string;
  /** Comes back with the answer; nobody else knows it. */
  state: string;
  redirectUri: string;
  issuer: string;
  verifier: string;
  nonce: string;
}

const requestTimeout = 15_000;
const personalTokenType = 'urn:nuvikwork:token-type:personal-access-token';
const discoverySchema = z.object({
  issuer: z.string(),
  authorization_endpoint: z.string(),
  revocation_endpoint: z.string().optional(),
});

/** Speaks OpenID Connect with the sign-in service of the active deployment. */
export class OAuthClient {
  readonly #deps: OAuthClientDeps;

  constructor(deps: OAuthClientDeps) {
    this.#deps = deps;
  }

  get callbackPath(): string {
    return this.#deployment.callbackPath;
  }

  /** Whether the tokens belong to the active deployment. Those of another one must not be sent to it. */
  canRestoreBrowserLoginContext({ endpoints, oauthClientId }: AuthGrant): boolean {
    const deployment = this.#deps.deployment();
    return (
      deployment !== undefined &&
      endpoints.protocol === deployment.strategy &&
      endpoints.apiOrigin === apiOriginOf(deployment) &&
      oauthClientId === deployment.clientId &&
      isIssuerOf(deployment, endpoints.authOrigin)
    );
  }

  async prepare(redirectUri: string, signal: AbortSignal): Promise<AuthorizationRequest> {
    const { clientId, scope } = this.#deployment;
    const { issuer, authorization_endpoint } = await this.#discover(signal);
    const request = {
      state: oauth.generateRandomState(),
      redirectUri,
      issuer,
      verifier: oauth.generateRandomCodeVerifier(),
      nonce: oauth.generateRandomNonce(),
    };
    const url = new URL(authorization_endpoint);
    url.search = new URLSearchParams({
      response_type: 'code',
      client_id: clientId,
      redirect_uri: redirectUri,
      scope,
      state: request.state,
      nonce: request.nonce,
      code_challenge: await oauth.calculatePKCECodeChallenge(request.verifier),
      code_challenge_method: 'S256',
    }).toString();
    return { ...request, authUrl: url.href };
  }

  /** Exchanges what the browser brought back for tokens. */
  async redeem(
    request: AuthorizationRequest,
    callback: URL,
    signal: AbortSignal,
  ): Promise<AuthGrant> {
    const deployment = this.#deployment;
    const { issuer, redirectUri, verifier, nonce } = request;
    const { server, client } = this.#parties(issuer);
    const tokens = await this.#requestTokens('code', signal, async (options) => {
      const parameters = oauth.validateAuthResponse(server, client, callback, request.state);
      const response = await oauth.authorizationCodeGrantRequest(
        server,
        client,
        oauth.None(),
        parameters,
        redirectUri,
        verifier,
        options,
      );
      return oauth.processAuthorizationCodeResponse(server, client, response, {
        expectedNonce: nonce,
        requireIdToken: true,
      });
    });
    return { ...tokens, ...originsOf(deployment, issuer), refreshStrategy: 'oauth' };
  }

  /** Exchanges a personal access token for a short-lived one. It serves again for each new token. */
  async redeemPersonalToken(pat: string, signal?: AbortSignal): Promise<AuthGrant> {
    const deployment = this.#deployment;
    const { server, client } = this.#parties(deployment.origin);
    const tokens = await this.#requestTokens('pat', signal, async (options) => {
      const grantType = 'urn:ietf:params:oauth:grant-type:token-exchange';
      const parameters = { subject_token: pat, subject_token_type: personalTokenType };
      const response = await oauth.genericTokenEndpointRequest(
        server,
        client,
        oauth.None(),
        grantType,
        parameters,
        options,
      );
      const answer = await oauth.processGenericTokenEndpointResponse(server, client, response);
      return { ...answer, refresh_token: pat };
    });
    return { ...tokens, ...originsOf(deployment, deployment.origin), refreshStrategy: 'pat' };
  }

  /** New tokens for the identity that the old ones are for. */
  async refresh(grant: AuthGrant & { user: AuthUser }): Promise<AuthTokens> {
    if (grant.refreshStrategy === 'pat') return this.redeemPersonalToken(grant.refreshToken);
    const { server, client } = this.#parties(grant.endpoints.authOrigin);
    const { isBiz, teamId } = grant.user;
    const identity = new URLSearchParams(
      isBiz ? { target: 'biz', team_id: teamId ?? '' } : { target: 'c' },
    );
    return this.#requestTokens('refresh', undefined, async (options) => {
      const response = await oauth.refreshTokenGrantRequest(
        server,
        client,
        oauth.None(),
        grant.refreshToken,
        { ...options, additionalParameters: identity },
      );
      const tokens = await oauth.processRefreshTokenResponse(server, client, response);
      return { refresh_token: grant.refreshToken, ...tokens };
    });
  }

  /** Ends the session on the server too. A personal access token stays good for others. */
  async revoke({ refreshToken, refreshStrategy }: AuthGrant): Promise<void> {
    if (refreshStrategy === 'pat') return;
    const { issuer, revocation_endpoint } = await this.#discover();
    if (!revocation_endpoint) return;
    const { server, client } = this.#parties(issuer);
    const response = await this.#send('revoke', undefined, (options) =>
      oauth.revocationRequest(
        { ...server, revocation_endpoint },
        client,
        oauth.None(),
        refreshToken,
        options,
      ),
    );
    await oauth.processRevocationResponse(response);
  }

  get #deployment(): BrowserLoginDeployment {
    const deployment = this.#deps.deployment();
    if (deployment) return deployment;
    throw new AuthError('SERVER_ERROR', 'Browser login protocol is not registered');
  }

  #parties(issuer: string): { server: oauth.AuthorizationServer; client: oauth.Client } {
    const { origin, tokenPath, clientId } = this.#deployment;
    return {
      server: {
        issuer,
        token_endpoint: origin + tokenPath,
        id_token_signing_alg_values_supported: ['RS256', 'PS256', 'ES256', 'EdDSA'],
      },
      // Clocks of personal computers may be hours off, and these tokens come straight from their issuer.
      client: { client_id: clientId, [oauth.clockTolerance]: 24 * 60 * 60 },
    };
  }

  async #discover(signal?: AbortSignal): Promise<z.infer<typeof discoverySchema>> {
    const deployment = this.#deployment;
    const url = deployment.origin + deployment.authorizationDiscoveryPath;
    const found = await this.#send('discovery', signal, async (_options, within) => {
      const response = await this.#deps.fetch(url, { signal: within });
      assertAnswered(response, 'discovery');
      return discoverySchema.safeParse(await response.json().catch(() => undefined));
    });
    const addresses = Object.values(found.data ?? {});
    if (found.data && addresses.every((address) => isIssuerOf(deployment, address))) {
      return found.data;
    }
    throw new AuthError('MALFORMED_RESPONSE', 'The sign-in service does not describe itself', {
      operation: 'discovery',
      cause: found.error,
    });
  }

  async #requestTokens(
    operation: string,
    signal: AbortSignal | undefined,
    request: (options: oauth.TokenEndpointRequestOptions) => Promise<TokenAnswer>,
  ): Promise<AuthTokens> {
    const answer = await this.#send(operation, signal, request);
    const { access_token, refresh_token, expires_in } = answer;
    if (!refresh_token || !expires_in) {
      throw new AuthError('MALFORMED_RESPONSE', 'The tokens are incomplete', { operation });
    }
    return {
      token: access_token,
      // Counted from now, so that a clock which is wrong does no harm.
      expiresAt: new Date(Date.now() + expires_in * 1000).toISOString(),
      refreshToken: refresh_token,
    };
  }

  async #send<Answer>(
    operation: string,
    signal: AbortSignal | undefined,
    request: (options: oauth.TokenEndpointRequestOptions, within: AbortSignal) => Promise<Answer>,
  ): Promise<Answer> {
    const send = async (url: string, init: RequestInit): Promise<Response> => {
      // A code or a refresh token that arrives twice may end the session.
      const response = await this.#deps.fetch(url, { ...init, [NETWORK_RUNTIME_NO_REPLAY]: true });
      assertAnswered(response, operation);
      return response;
    };
    try {
      return await withDeadline(
        requestTimeout,
        (within) => request({ signal: within, [oauth.customFetch]: send as typeof fetch }, within),
        { signal, what: `Sign-in service: ${operation}` },
      );
    } catch (error) {
      signal?.throwIfAborted();
      throw toAuthError(error, operation);
    }
  }
}

type TokenAnswer = Pick<
  oauth.TokenEndpointResponse,
  'access_token' | 'refresh_token' | 'expires_in'
>;
