import { getAuthManagerV2 } from '../accounts.ts';
import type { TokenSource } from './api-session.ts';

/**
 * Sends a request with the account's token, and once more with a new one if the server rejects it. The second request
 * stays within the session of the first.
 */
export async function requestWithAccessTokenRefresh(
  accessToken: string,
  send: (accessToken: string) => Promise<Response>,
  tokens: TokenSource = getAuthManagerV2(),
): Promise<Response> {
  const session = tokens.getIdentityScopeStatus?.();
  const response = await send(accessToken);
  if (response.status !== 401) return response;
  const recovered = await tokens.recoverAccessTokenFromUnauthorized({
    rejectedToken: accessToken,
    expectedSessionGeneration: session?.sessionGeneration,
    expectedIdentityVersion: session?.identityVersion,
  });
  if (!recovered) return response;
  await response.body?.cancel();
  return send(recovered);
}
