import { AuthError } from '#main/auth/auth-error.ts';
import type { AuthData } from '#main/auth/credential/credential.ts';
import { startDeviceFlow } from './device-flow.ts';
import type { LoginFlow } from './login-flow.ts';
import type { LoginServices } from './login-services.ts';
import { startNativeOAuth } from './native-oauth.ts';
import { renderResultPage } from './result-page.ts';
import { startTambloLoopback } from './tamblo-loopback.ts';

export interface BrowserLoginOptions {
  realm?: AuthData['authRealm'];
  /** "qr" signs in by scanning a code with the workplace messenger. */
  method?: 'browser' | 'qr';
  /** The premium service of the user's organisation, in place of the profile's. */
  premiumOrigin?: string;
  /** Shows the sign-in page in place of the usual browser. */
  openPage?: (url: string, signal: AbortSignal) => Promise<void>;
}

type LoginStrategy = (
  services: LoginServices,
  signal: AbortSignal,
  language: string,
) => Promise<LoginFlow>;

const browserLoginRegistry = new Map<string | undefined, LoginStrategy>([
  ['native-oauth', startAuthorizationCodeFlow],
  ['native-oauth-iam-business', startBusinessFlow],
  ['device-flow', startDeviceFlow],
]);

/** Returns the flow for the options and the active deployment. Throws if it is not registered. */
export function resolveLoginStrategy(
  services: LoginServices,
  { realm, method, premiumOrigin }: BrowserLoginOptions,
): LoginStrategy {
  const isPremium = realm === 'premiumIam';
  if (isPremium && premiumOrigin) {
    return (_services, signal) => startDeviceFlow(atOrigin(services, premiumOrigin), signal);
  }
  const name = isPremium ? 'device-flow' : services.deployment()?.strategy;
  const strategy = browserLoginRegistry.get(name);
  if (!strategy) throw new AuthError('SERVER_ERROR', 'Browser login protocol is not registered');
  return method === 'qr' && !isPremium ? startTambloLoopback : strategy;
}

function atOrigin(services: LoginServices, origin: string): LoginServices {
  const clientId = services.premiumDeployment()?.clientId ?? services.deployment()?.clientId;
  const deployment = clientId ? { accountOrigin: origin, apiOrigin: origin, clientId } : undefined;
  return { ...services, premiumDeployment: () => deployment };
}

async function startBusinessFlow(services: LoginServices, signal: AbortSignal, language: string) {
  if (!services.deployment()?.businessApiOrigin) {
    throw new AuthError('SERVER_ERROR', 'IAM login deployment is missing');
  }
  return startAuthorizationCodeFlow(services, signal, language);
}

async function startAuthorizationCodeFlow(
  services: LoginServices,
  signal: AbortSignal,
  language: string,
): Promise<LoginFlow> {
  const session = await startNativeOAuth(services, signal);
  return {
    authUrl: session.authUrl,
    async complete(apply) {
      const callback = await session.waitForCallback();
      try {
        await apply(await session.redeem(callback.url));
        callback.respond(renderResultPage(language));
      } catch (error) {
        callback.respond(renderResultPage(language, { error }));
        throw error;
      }
    },
    dispose: () => session.dispose(),
  };
}
