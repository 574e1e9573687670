import { getAuthManagerV2, getWebSessions } from '#main/auth/accounts.ts';
import { executeAuthFetch } from '#main/auth/api/auth-fetch.ts';
import { readPremiumSource } from '#main/auth/sign-in/premium-deployment.ts';
import { getPremiumTenantCheckToken } from '#main/lib/config/device-environment/secrets.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { normalizeHttpsOrigin } from '#shared/profile/urls.ts';
import { readPremiumLoginHistory, recordPremiumLogin } from './login-history.ts';
import { openLoginPopup } from './login-popup.ts';
import { type LoginPopup, PremiumLoginWindow } from './premium-login-window.ts';
import { PremiumService } from './premium-service.ts';

const log = createCategoryLogger('PremiumLogin');

const service = new PremiumService({
  authSource: readPremiumSource,
  tenantCheckToken: () => getPremiumTenantCheckToken(),
  fetch: executeAuthFetch,
  log,
});

let loginWindow: PremiumLoginWindow | undefined;

export function listPremiumLogins() {
  return readPremiumLoginHistory(log);
}

/**
 * Starts a premium sign-in and returns the address of its page. `organization` is a work e-mail address or a
 * sign-in domain; without it, the profile's service is used.
 */
export async function startPremiumLogin(organization = ''): Promise<string> {
  const manager = getAuthManagerV2();
  const login = organization ? await findOrganization(organization) : undefined;
  const authBase = login?.origin ?? service.resolvePremiumAccountBase().authBase;
  const isEmbedded = (await service.getPremiumLoginBrowser(authBase)) === 'embedded';
  let popup: LoginPopup | undefined;
  const openInWindow = async (url: string, signal: AbortSignal): Promise<void> => {
    try {
      popup = await openLoginPopup();
    } catch (error) {
      log.warn('Failed to open the sign-in window', { error: errorMessage(error) });
      await getShell().app.openSignInPage(url, signal);
      return;
    }
    await getLoginWindow().open(popup, url, signal);
  };
  const authUrl = await manager.startBrowserLogin({
    realm: 'premiumIam',
    premiumOrigin: login?.origin,
    openPage: isEmbedded ? openInWindow : undefined,
  });
  manager
    .waitForLogin({ expectedAuthUrl: authUrl })
    .then(
      () => login && recordPremiumLogin({ domain: login.domain, email: login.email }),
      () => popup && getLoginWindow().clearPremiumLoginCacheIfCurrent(popup, 'login_failed'),
    )
    .catch((error: unknown) => {
      log.warn('Failed to record the premium sign-in', { error: errorMessage(error) });
    });
  return authUrl;
}

async function findOrganization(entered: string) {
  const email = entered.includes('@') ? entered.toLowerCase() : undefined;
  const address = email ? (await service.checkPremiumTenantByEmail(email)).domain : entered;
  const origin = normalizeHttpsOrigin(address.includes('://') ? address : `https://${address}`);
  if (!origin) throw new CodedError('PREMIUM_ORGANIZATION_UNKNOWN');
  return { origin, domain: new URL(origin).host, email };
}

function getLoginWindow(): PremiumLoginWindow {
  loginWindow ??= new PremiumLoginWindow({
    sessions: getWebSessions(),
    openInBrowser(url) {
      getShell()
        .app.openExternal(url)
        .catch((error: unknown) => {
          log.warn('Failed to open the sign-in page', { error: errorMessage(error) });
        });
    },
    log,
  });
  return loginWindow;
}
