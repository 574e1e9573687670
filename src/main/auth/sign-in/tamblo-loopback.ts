import { randomBytes, randomUUID } from 'node:crypto';
import * as z from 'zod';
import { AuthError } from '#main/auth/auth-error.ts';
import { describeAuthFailure } from '#shared/auth-failure.ts';
import { errorCode } from '#shared/errors.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import type { BrowserLoginDeployment } from '#shared/profile/deployments.ts';
import type { LoginFlow } from './login-flow.ts';
import type { LoginServices } from './login-services.ts';
import { openLoopbackCallback, type StaticPage } from './loopback-callback.ts';
import { startNativeOAuth } from './native-oauth.ts';
import { type OAuthRequest, requestJson } from './oauth-requests.ts';
import { renderTambloLoopbackFrame } from './tamblo-frame.ts';

type TambloSettings = NonNullable<BrowserLoginDeployment['tambloLoopback']>;

/** The identity service's session for one QR sign-in. We hold its cookie in place of a browser. */
interface BrowserSession {
  clientId: string;
  state: string;
  /** Submits the code of the scan and returns the OAuth callback URL. */
  submit(authCode: string): Promise<URL>;
}

/** Starts a sign-in in which the user scans a QR code with the workplace messenger. */
export async function startTambloLoopback(
  services: LoginServices,
  signal: AbortSignal,
  language: string,
): Promise<LoginFlow> {
  const { origin, tambloLoopback: settings } = services.deployment() ?? {};
  if (!origin || !settings)
    throw new AuthError('SERVER_ERROR', 'Tamblo loopback is not configured');
  const t = createTranslator(language);
  const oauth = await startNativeOAuth(services, signal);
  try {
    const request = { operation: 'qr', fetch: services.fetch, signal };
    const session = await openBrowserSession(request, origin, settings, oauth.authUrl);
    const { pathname, port } = new URL(settings.redirectUri);
    const page = createQrPage(settings, session);
    const loopback = await openLoopbackCallback(pathname, { port: Number(port), page });
    return {
      authUrl: new URL(page.path, settings.redirectUri).href,
      async complete(apply) {
        const scan = await loopback.receive(session.state, signal);
        try {
          const callback = await session.submit(scan.url.searchParams.get('authCode') ?? '');
          await apply({ ...(await oauth.redeem(callback)), loginMethod: 'qr' });
          scan.respond(t('auth.done.text'));
        } catch (error) {
          scan.respond(describeAuthFailure(t, errorCode(error)));
          throw error;
        }
      },
      dispose() {
        loopback.close();
        oauth.dispose();
      },
    };
  } catch (error) {
    oauth.dispose();
    throw error;
  }
}

async function openBrowserSession(
  request: OAuthRequest,
  origin: string,
  { continuationPath, callbackPath }: TambloSettings,
  authUrl: string,
): Promise<BrowserSession> {
  const continuationUrl = origin + continuationPath;
  const { data, response } = await requestJson(
    request,
    continuationUrl + new URL(authUrl).search,
    { method: 'POST' },
    z.object({ client_id: z.string(), state: z.string().min(1) }),
  );
  const cookies = response.headers.getSetCookie().map((cookie) => cookie.split(';')[0]);
  const init = { headers: { cookie: cookies.join('; ') } };
  return {
    clientId: data.client_id,
    state: data.state,
    async submit(authCode) {
      const query = new URLSearchParams({ authCode, state: data.state });
      await requestJson(request, `${origin}${callbackPath}?${query}`, init, z.object({}));
      const resultSchema = z.object({ redirect_to: z.url() });
      const result = await requestJson(request, continuationUrl, init, resultSchema);
      return new URL(result.data.redirect_to);
    },
  };
}

function createQrPage(settings: TambloSettings, { clientId, state }: BrowserSession): StaticPage {
  const { authorizationUrl, frameScriptUrl, redirectUri } = settings;
  const nonce = randomBytes(16).toString('base64');
  const messengerOrigin = new URL(authorizationUrl).origin;
  return {
    // The page holds the state, so other users of this computer must not be able to guess its address.
    path: `/${randomUUID()}`,
    contentSecurityPolicy: [
      "default-src 'none'",
      `script-src 'nonce-${nonce}'`,
      `style-src 'nonce-${nonce}'`,
      `frame-src ${messengerOrigin}`,
      "connect-src 'self'",
    ].join('; '),
    html: renderTambloLoopbackFrame({
      nonce,
      frameScriptUrl,
      messengerOrigin,
      callbackPath: new URL(redirectUri).pathname,
      parameters: { client_id: clientId, redirect_uri: redirectUri, response_type: 'code', state },
    }),
  };
}
