import type { AuthGrant } from '#main/auth/credential/credential.ts';
import { apiOriginOf } from '#main/auth/credential/login-context.ts';
import { type LoginServices, requireNativeOAuthConfiguration } from './login-services.ts';
import { partiesOf, requestGrant } from './oauth-requests.ts';

/** Exchanges a personal access token for a short-lived token. The same exchange serves as the refresh. */
export async function exchangePersonalToken(
  services: LoginServices,
  pat: string,
  signal?: AbortSignal,
): Promise<AuthGrant> {
  const deployment = requireNativeOAuthConfiguration(services);
  const { origin, strategy, clientId } = deployment;
  const request = { operation: 'pat', fetch: services.fetch, signal };
  const tokens = await requestGrant(request, partiesOf(deployment, origin), {
    type: 'urn:ietf:params:oauth:grant-type:token-exchange',
    parameters: {
      subject_token: pat,
      subject_token_type: 'urn:nuvikwork:token-type:personal-access-token',
    },
    refreshToken: pat,
  });
  // The IAM business protocol is reserved for sign-ins that went through its browser redirect.
  const protocol = strategy === 'native-oauth' ? strategy : undefined;
  return {
    ...tokens,
    refreshToken: pat,
    authRealm: 'standard',
    endpoints: { protocol, authOrigin: origin, apiOrigin: apiOriginOf(deployment) },
    loginMethod: 'pat',
    refreshStrategy: 'pat',
    oauthClientId: clientId,
  };
}
