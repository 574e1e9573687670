import * as oauth from 'oauth4webapi';
import type { AuthData, AuthGrant, AuthTokens } from '#main/auth/credential/credential.ts';
import { premiumPartiesOf } from './device-flow.ts';
import { type LoginServices, requireNativeOAuthConfiguration } from './login-services.ts';
import { assertSameDeployment, refreshNativeOAuth } from './native-oauth.ts';
import { discover, partiesOf, requestGrant, sendOAuthRequest } from './oauth-requests.ts';
import { exchangePersonalToken } from './personal-token.ts';

/** Requests new tokens for the same identity from the service that issued the credential. */
export async function renewTokens(
  services: LoginServices,
  credential: AuthData,
): Promise<AuthTokens> {
  const { authRealm, endpoints, refreshToken, oauthClientId } = credential;
  if (authRealm === 'premiumIam') {
    return requestGrant(
      { operation: 'refresh', fetch: services.fetch },
      premiumPartiesOf(endpoints.authOrigin, oauthClientId),
      { type: 'refresh_token', parameters: { refresh_token: refreshToken }, refreshToken },
    );
  }
  // A credential without a protocol is restored under any deployment, so its origin is checked here.
  if (!endpoints.protocol)
    assertSameDeployment(endpoints, requireNativeOAuthConfiguration(services));
  if (credential.refreshStrategy === 'oauth') {
    return refreshNativeOAuth(services, credential, credential.user);
  }
  const { token, expiresAt } = await exchangePersonalToken(services, refreshToken);
  return { token, expiresAt, refreshToken };
}

/** Ends the session on the server. A personal access token is left valid, since others may use it. */
export async function revokeTokens(services: LoginServices, credential: AuthGrant): Promise<void> {
  if (credential.refreshStrategy === 'pat') return;
  const { server, client } = await findRevocationParties(services, credential);
  if (!server.revocation_endpoint) return;
  const response = await sendOAuthRequest(
    { operation: 'revoke', fetch: services.fetch },
    (options) =>
      oauth.revocationRequest(server, client, oauth.None(), credential.refreshToken, options),
  );
  await oauth.processRevocationResponse(response);
}

async function findRevocationParties(services: LoginServices, credential: AuthGrant) {
  const { authRealm, endpoints, oauthClientId } = credential;
  if (authRealm === 'premiumIam') return premiumPartiesOf(endpoints.authOrigin, oauthClientId);
  const deployment = requireNativeOAuthConfiguration(services);
  if (!endpoints.protocol) assertSameDeployment(endpoints, deployment);
  const { issuer, revocation_endpoint } = await discover(deployment, { fetch: services.fetch });
  const { server, client } = partiesOf(deployment, issuer);
  return { server: { ...server, revocation_endpoint }, client };
}
