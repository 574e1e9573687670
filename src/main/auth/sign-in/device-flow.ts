import * as z from 'zod';
import { AuthError } from '#main/auth/auth-error.ts';
import type { AuthTokens } from '#main/auth/credential/credential.ts';
import { delay } from '#shared/async/abort.ts';
import type { LoginFlow } from './login-flow.ts';
import type { LoginServices } from './login-services.ts';
import { createParties, type OAuthParties, requestGrant, requestJson } from './oauth-requests.ts';

const deviceAuthorizationSchema = z.object({
  device_code: z.string().min(1),
  verification_uri_complete: z.url({ protocol: /^https$/ }),
  expires_in: z.number().positive(),
  interval: z.number().positive().default(5),
});

type DeviceAuthorization = z.infer<typeof deviceAuthorizationSchema>;

const slowDownSeconds = 5;

export function premiumPartiesOf(accountOrigin: string, clientId: string): OAuthParties {
  const { server, client } = createParties(
    accountOrigin,
    `${accountOrigin}/auth/oauth/token`,
    clientId,
  );
  return {
    server: { ...server, revocation_endpoint: `${accountOrigin}/auth/oauth/revoke` },
    client,
  };
}

/** Starts the device authorisation grant (RFC 8628), by which users sign in to the premium edition. */
export async function startDeviceFlow(
  { premiumDeployment, fetch }: LoginServices,
  signal: AbortSignal,
): Promise<LoginFlow> {
  const deployment = premiumDeployment();
  if (!deployment) throw new AuthError('SERVER_ERROR', 'IAM login deployment is missing');
  const { accountOrigin, apiOrigin, clientId } = deployment;
  const { data: authorization } = await requestJson(
    { operation: 'device-authorization', fetch, signal },
    `${accountOrigin}/oauth2/device/code`,
    { method: 'POST', body: new URLSearchParams({ client_id: clientId }) },
    deviceAuthorizationSchema,
  );
  const request = { operation: 'device-poll', fetch, signal };
  const requestTokens = () =>
    requestGrant(request, premiumPartiesOf(accountOrigin, clientId), {
      type: 'urn:ietf:params:oauth:grant-type:device_code',
      parameters: { device_code: authorization.device_code },
    });
  return {
    authUrl: authorization.verification_uri_complete,
    complete: async (apply) =>
      apply({
        ...(await poll(authorization, requestTokens, signal)),
        authRealm: 'premiumIam',
        endpoints: { authOrigin: accountOrigin, apiOrigin },
        loginMethod: 'device',
        refreshStrategy: 'oauth',
        oauthClientId: clientId,
      }),
    dispose() {},
  };
}

/** Polls until the user has decided or the code has expired. An outage does not end the wait. */
async function poll(
  { interval, expires_in }: DeviceAuthorization,
  requestTokens: () => Promise<AuthTokens>,
  signal: AbortSignal,
): Promise<AuthTokens> {
  const expiresAt = Date.now() + expires_in * 1000;
  let intervalSeconds = interval;
  let lastServerState: string | undefined;
  while (Date.now() < expiresAt) {
    await delay(intervalSeconds * 1000, signal);
    try {
      return await requestTokens();
    } catch (error) {
      if (signal.aborted || !(error instanceof AuthError)) throw error;
      const state = error.serverErrorCode;
      lastServerState = state ?? lastServerState;
      if (state === 'slow_down') intervalSeconds += slowDownSeconds;
      else if (state === 'expired_token') break;
      else if (state !== 'authorization_pending' && !isOutage(error)) throw error;
    }
  }
  const diagnostics = { operation: 'device-poll', lastServerState };
  throw new AuthError('INVALID_GRANT', 'The device code has expired', diagnostics);
}

function isOutage({ code, serverErrorCode }: AuthError): boolean {
  return code === 'NETWORK' || (code === 'SERVER_ERROR' && serverErrorCode === undefined);
}
