import { expect, it, onTestFinished } from 'vitest';
import { readStoredSetting, writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import { resolvePremiumDeployment } from '#main/auth/sign-in/premium-deployment.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import type { LoginOverlay } from '#shared/account/login-window.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import { silentLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { premiumOrigins } from '#shared/profile/origins.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { chooseIdentity, createTestAuthManager } from '#test/account.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { readPremiumLoginHistory } from './login-history.ts';
import { PREMIUM_LOGIN_POPUP_IPC } from '#shared/embedded-apps/bridge-channels.ts';
import { type LoginPopup, PremiumLoginWindow } from './premium-login-window.ts';
import { PremiumService } from './premium-service.ts';

async function setUp() {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const service = new PremiumService({
    authSource: () => undefined,
    tenantCheckToken: () => 'secret',
    fetch: backend.fetch,
    log: silentLogger,
  });
  return { backend, service };
}

it.each([
  [{ body: { login_browser: { default_browser: 'external' } } }, 'external'],
  [{ body: { login_browser: { default_browser: 'EXTERNAL' } } }, 'embedded'],
  [{ body: {} }, 'embedded'],
  [{ status: 500 }, 'embedded'],
])('chooses the browser for %j', async (fault, expected) => {
  const { backend, service } = await setUp();
  backend.faultInjector.arrange([{ path: '/iam/login/config', ...fault }]);
  expect(await service.getPremiumLoginBrowser(`${premiumOrigins.production}/x`)).toBe(expected);
});

it('looks a tenant up by the normalised e-mail address', async () => {
  const { backend, service } = await setUp();
  const path = '/central/client/api/client/v1/tenants/main-domain';
  backend.faultInjector.arrange([{ path, body: { tenant_id: 't', domain: 'id.test' } }]);
  const found = { verified: true, orgName: 'id.test', domain: 'id.test' };
  expect(await service.checkPremiumTenantByEmail(' Ann+1@Firm.test ')).toEqual(found);
  const [request] = backend.faultInjector.received;
  expect(request?.query).toContain('email=ann%2B1%40firm.test');
  expect(request?.headers['x-s-token']).toBe('secret');
  expect((await service.checkPremiumTenantByEmail('bob@firm.test')).verified).toBe(false);
  const local = await service.checkPremiumTenantByEmail('ann@nuvikwork.test');
  expect(`https://${local.domain}`).toBe(premiumOrigins.production);
});

it("signs in at the organisation's own service", async () => {
  const { backend } = await setUp();
  const manager = createTestAuthManager({ backend });
  const premiumOrigin = premiumOrigins.preRelease;
  const openPage = chooseIdentity(backend, 'local-harbour');
  await manager.startBrowserLogin({ realm: 'premiumIam', premiumOrigin, openPage });
  await manager.waitForLogin();
  expect(manager.getOpenApiSessionContext().apiOrigin).toBe(premiumOrigin);
});

it.each([
  ['login.firm.example', undefined],
  ['http://login.firm.example', undefined],
  ['https://login.firm.example/iam', 'https://login.firm.example'],
])('reads the premium service %j of the profile', (premiumAccountBaseUrl, accountOrigin) => {
  AppProfile.bootstrap(profileDefinition);
  onTestFinished(() => AppProfile.resetRuntimeOverride());
  AppProfile.applyRemoteOverride({ auth: { sources: { premiumAccountBaseUrl } } });
  expect(resolvePremiumDeployment()?.accountOrigin).toBe(accountOrigin);
});

it('merges the two lists of earlier releases into the history', () => {
  openTestDatabase();
  writeStoredSetting('premiumAccounts', [{ domain: 'a', email: 'ann@a', lastUsedAt: 1 }, 'junk']);
  writeStoredSetting('premiumLoginEndpoints', [
    { domain: 'b', lastUsedAt: 2 },
    { domain: 'a', lastUsedAt: 3 },
  ]);
  const history = [
    { domain: 'a', email: 'ann@a', lastUsedAt: 3 },
    { domain: 'b', lastUsedAt: 2 },
  ];
  expect(readPremiumLoginHistory(silentLogger)).toEqual(history);
  expect(readStoredSetting('premiumAccounts')).toBeUndefined();
  expect(readPremiumLoginHistory(silentLogger)).toEqual(history);
});

it('explains a failed load, logs no code, and starts clean at each retry', async () => {
  const steps: string[] = [];
  const overlays: (LoginOverlay | null)[] = [];
  const logged: unknown[] = [];
  const messages = new Emitter<string>();
  const popup: LoginPopup = {
    isClosed: false,
    page: {
      clearStorage: async () => void steps.push('storage'),
      async load() {
        if (steps.push('load') > 3) return;
        const details = { kind: 'guest', reason: 'ERR_CERT_INVALID' };
        throw new CodedError('GUEST_LOAD_FAILED', { details });
      },
    },
    showOverlay: (overlay) => void overlays.push(overlay),
    onMessage: messages.on,
    close() {},
  };
  const window = new PremiumLoginWindow({
    sessions: {
      beginPremiumLoginRound: () => 1,
      rememberPremiumLoginUrl() {},
      clearPremiumLoginSession: async () => steps.push('cookies') > 0,
    },
    openInBrowser() {},
    log: { ...silentLogger, info: (...entry) => logged.push(entry) },
  });
  await window.open(popup, 'https://id.test/login?code=secret', new AbortController().signal);
  expect(overlays.at(-1)).toMatchObject({ reason: 'certificate', code: 'ERR_CERT_INVALID' });
  expect(JSON.stringify(logged)).toContain('"https://id.test/login"');
  messages.emit(PREMIUM_LOGIN_POPUP_IPC.retry);
  await eventually(() => steps.join()).toBe('cookies,storage,load,cookies,storage,load');
  await eventually(() => overlays.at(-1)).toBeNull();
});
