import * as oauth from 'oauth4webapi';
import * as z from 'zod';
import { AuthError } from '#main/auth/auth-error.ts';
import type { AuthTokens } from '#main/auth/credential/credential.ts';
import { isIssuerOf } from '#main/auth/credential/login-context.ts';
import { NETWORK_RUNTIME_NO_REPLAY, type NetworkFetch } from '#main/lib/network/request-options.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import type { BrowserLoginDeployment } from '#shared/profile/deployments.ts';
import { assertServiceAvailable, toAuthError } from './oauth-failure.ts';

/** One request to an identity service. `operation` names it in errors and telemetry. */
export interface OAuthRequest {
  operation: string;
  fetch: NetworkFetch;
  signal?: AbortSignal;
}

export interface OAuthParties {
  server: oauth.AuthorizationServer;
  client: oauth.Client;
}

interface RequestOptions {
  signal: AbortSignal;
  [oauth.customFetch]: typeof fetch;
}

type TokenResponse = Pick<
  oauth.TokenEndpointResponse,
  'access_token' | 'refresh_token' | 'expires_in'
>;

const requestTimeoutMs = 15_000;

const discoverySchema = z.object({
  issuer: z.string(),
  authorization_endpoint: z.string(),
  revocation_endpoint: z.string().optional(),
});

export function createParties(issuer: string, tokenUrl: string, clientId: string): OAuthParties {
  return {
    server: {
      issuer,
      token_endpoint: tokenUrl,
      id_token_signing_alg_values_supported: ['RS256', 'PS256', 'ES256', 'EdDSA'],
    },
    // The user's clock may be hours off, and these tokens come straight from their issuer.
    client: { client_id: clientId, [oauth.clockTolerance]: 24 * 60 * 60 },
  };
}

export function partiesOf(deployment: BrowserLoginDeployment, issuer: string): OAuthParties {
  return createParties(issuer, deployment.origin + deployment.tokenPath, deployment.clientId);
}

/** Reads the OpenID configuration. Throws if it names an endpoint outside the trusted issuers. */
export async function discover(
  deployment: BrowserLoginDeployment,
  request: Omit<OAuthRequest, 'operation'>,
): Promise<z.infer<typeof discoverySchema>> {
  const url = deployment.origin + deployment.authorizationDiscoveryPath;
  const operation = 'discovery';
  const { data } = await requestJson({ ...request, operation }, url, {}, discoverySchema);
  if (Object.values(data).every((address) => isIssuerOf(deployment, address))) return data;
  const message = 'The sign-in service names an untrusted endpoint';
  throw new AuthError('MALFORMED_RESPONSE', message, { operation });
}

/** Sends a request and validates its JSON response. Throws `AuthError`. */
export function requestJson<Data>(
  request: OAuthRequest,
  url: string,
  init: RequestInit,
  schema: z.ZodType<Data>,
): Promise<{ data: Data; response: Response }> {
  const { operation } = request;
  return sendOAuthRequest(request, async ({ signal, [oauth.customFetch]: send }) => {
    const response = await send(url, { ...init, signal });
    const { status } = response;
    const { data, error } = schema.safeParse(await response.json().catch(() => undefined));
    if (!response.ok) {
      const code = status === 401 ? 'UNAUTHORIZED' : 'SERVER_ERROR';
      throw new AuthError(code, `The sign-in service returned ${status}`, { operation, status });
    }
    if (data !== undefined) return { data, response };
    const message = 'The response of the sign-in service is invalid';
    throw new AuthError('MALFORMED_RESPONSE', message, { operation, cause: error });
  });
}

/** Requests tokens with a grant that needs no ID token. `refreshToken` is kept if none is issued. */
export function requestGrant(
  request: OAuthRequest,
  { server, client }: OAuthParties,
  grant: { type: string; parameters: Record<string, string>; refreshToken?: string },
): Promise<AuthTokens> {
  return requestTokens(request, async (options) => {
    const response = await oauth.genericTokenEndpointRequest(
      server,
      client,
      oauth.None(),
      grant.type,
      grant.parameters,
      options,
    );
    const tokens = await oauth.processGenericTokenEndpointResponse(server, client, response);
    return { refresh_token: grant.refreshToken, ...tokens };
  });
}

export async function requestTokens(
  request: OAuthRequest,
  exchange: (options: RequestOptions) => Promise<TokenResponse>,
): Promise<AuthTokens> {
  const { access_token, refresh_token, expires_in } = await sendOAuthRequest(request, exchange);
  if (!refresh_token || !expires_in) {
    const { operation } = request;
    throw new AuthError('MALFORMED_RESPONSE', 'The tokens are incomplete', { operation });
  }
  return {
    token: access_token,
    // Counted from now, so that a wrong clock does no harm.
    expiresAt: new Date(Date.now() + expires_in * 1000).toISOString(),
    refreshToken: refresh_token,
  };
}

/** Runs `exchange` with a time-out and converts its failures to `AuthError`. */
export async function sendOAuthRequest<Result>(
  { operation, fetch, signal }: OAuthRequest,
  exchange: (options: RequestOptions) => Promise<Result>,
): Promise<Result> {
  const sendOnce: typeof globalThis.fetch = async (url, init) => {
    // A code or a refresh token that arrives twice may end the session.
    const response = await fetch(url, { ...init, [NETWORK_RUNTIME_NO_REPLAY]: true });
    assertServiceAvailable(response, operation);
    return response;
  };
  try {
    return await withDeadline(
      requestTimeoutMs,
      (deadline) => exchange({ signal: deadline, [oauth.customFetch]: sendOnce }),
      { signal, what: `Sign-in service: ${operation}` },
    );
  } catch (error) {
    signal?.throwIfAborted();
    throw toAuthError(error, operation);
  }
}
