import * as oauth from 'oauth4webapi';
import { AuthError } from '#main/auth/auth-error.ts';
import type { AuthGrant, AuthTokens } from '#main/auth/credential/credential.ts';
import type { AuthEndpointContext } from '#main/auth/credential/endpoint-context.ts';
import { apiOriginOf } from '#main/auth/credential/login-context.ts';
import type { BrowserLoginDeployment } from '#shared/profile/deployments.ts';
import { LOGIN_ATTRIBUTION_QUERY_PARAMS } from '#shared/profile/distribution-channel.ts';
import { encodeNativeOAuthGrowthState } from './growth-state.ts';
import { type LoginServices, requireNativeOAuthConfiguration } from './login-services.ts';
import { type CallbackRequest, openLoopbackCallback } from './loopback-callback.ts';
import { discover, partiesOf, requestGrant, requestTokens } from './oauth-requests.ts';

/** An authorisation request with PKCE that waits for its response. */
interface NativeOAuthSession {
  authUrl: string;
  /** Waits until the browser is redirected to the loopback port. */
  waitForCallback(): Promise<CallbackRequest>;
  /** Exchanges the code in the callback URL for tokens. */
  redeem(callback: URL): Promise<AuthGrant>;
  dispose(): void;
}

export async function generatePKCE(): Promise<{ verifier: string; challenge: string }> {
  const verifier = oauth.generateRandomCodeVerifier();
  return { verifier, challenge: await oauth.calculatePKCECodeChallenge(verifier) };
}

/** Starts the authorisation code flow. A `credential` that it is to renew must belong to the deployment. */
export async function startNativeOAuth(
  services: LoginServices,
  signal: AbortSignal,
  credential?: Pick<AuthGrant, 'endpoints'>,
): Promise<NativeOAuthSession> {
  const deployment = requireNativeOAuthConfiguration(services);
  if (credential) assertSameDeployment(credential.endpoints, deployment);
  const { fetch } = services;
  const discovered = await discover(deployment, { fetch, signal });
  const { server, client } = partiesOf(deployment, discovered.issuer);
  const growthSource = deployment.growthAttributionEnabled
    ? services.readGrowthSource?.()
    : undefined;
  const state = encodeNativeOAuthGrowthState(oauth.generateRandomState(), growthSource);
  const nonce = oauth.generateRandomNonce();
  const { verifier, challenge } = await generatePKCE();
  const url = new URL(discovered.authorization_endpoint);
  if (
    deployment.requireConfiguredAuthorizationPath &&
    url.pathname !== deployment.authorizationPath
  ) {
    throw new AuthError('MALFORMED_RESPONSE', 'The authorisation path is not the configured one');
  }
  const loopback = await openLoopbackCallback(deployment.callbackPath);
  const { redirectUri } = loopback;
  url.search = new URLSearchParams({
    ...LOGIN_ATTRIBUTION_QUERY_PARAMS,
    response_type: 'code',
    client_id: deployment.clientId,
    redirect_uri: redirectUri,
    scope: deployment.scope,
    state,
    nonce,
    code_challenge: challenge,
    code_challenge_method: 'S256',
  }).toString();

  const redeemCode = (callback: URL): Promise<AuthTokens> =>
    requestTokens({ operation: 'code', fetch, signal }, async (options) => {
      const response = await oauth.authorizationCodeGrantRequest(
        server,
        client,
        oauth.None(),
        oauth.validateAuthResponse(server, client, callback, state),
        redirectUri,
        verifier,
        options,
      );
      const expected = { expectedNonce: nonce, requireIdToken: true };
      return oauth.processAuthorizationCodeResponse(server, client, response, expected);
    });
  return {
    authUrl: url.href,
    waitForCallback: () => loopback.receive(state, signal),
    redeem: async (callback) => ({
      ...(await redeemCode(callback)),
      authRealm: 'standard',
      endpoints: endpointsOf(deployment, new URL(server.issuer).origin),
      loginMethod: 'browser',
      refreshStrategy: 'oauth',
      oauthClientId: deployment.clientId,
      oauthRedirectUri: redirectUri,
    }),
    dispose: () => loopback.close(),
  };
}

/** Requests new tokens; with a `target`, for that identity of the user. */
export async function refreshNativeOAuth(
  services: LoginServices,
  { refreshToken, endpoints, oauthClientId }: AuthGrant,
  target?: { isBiz: boolean; teamId: string | null },
  signal?: AbortSignal,
): Promise<AuthTokens> {
  const deployment = requireNativeOAuthConfiguration(services);
  const isBusiness = deployment.strategy === 'native-oauth-iam-business';
  if (!oauthClientId || (isBusiness && oauthClientId !== deployment.clientId)) {
    throw new AuthError('INVALID_GRANT', 'Native OAuth session is missing its original client ID');
  }
  const parameters: Record<string, string> = { refresh_token: refreshToken };
  if (target) parameters.target = target.isBiz ? 'biz' : 'c';
  if (target?.isBiz) parameters.team_id = target.teamId ?? '';
  return requestGrant(
    { operation: 'refresh', fetch: services.fetch, signal },
    partiesOf({ ...deployment, clientId: oauthClientId }, endpoints.authOrigin),
    { type: 'refresh_token', parameters, refreshToken },
  );
}

export function assertSameDeployment(
  { apiOrigin, authOrigin }: AuthEndpointContext,
  deployment: BrowserLoginDeployment,
): void {
  if (apiOrigin === apiOriginOf(deployment) && authOrigin === deployment.origin) return;
  const message = 'Native OAuth login origin does not match the active deployment';
  throw new AuthError('UNAUTHORIZED', message);
}

function endpointsOf(deployment: BrowserLoginDeployment, authOrigin: string): AuthEndpointContext {
  const { strategy: protocol, origin } = deployment;
  const endpoints = { protocol, authOrigin, apiOrigin: apiOriginOf(deployment) };
  if (protocol === 'native-oauth') return endpoints;
  return { ...endpoints, oauthOrigin: origin, webIdentityApiOrigin: origin };
}
