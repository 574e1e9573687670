import { writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import path from 'node:path';
import { runInNewContext } from 'node:vm';
import { describe, expect, it, onTestFinished } from 'vitest';
import type { ServicesOptions } from '#services/local-backend/services.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { createNonProductionDeployment } from '#shared/profile/manifest/nonproduction-deployment.ts';
import { nonProductionOrigins, premiumOrigins, serviceOrigins } from '#shared/profile/origins.ts';
import {
  chooseIdentity,
  createTestAuthManager,
  createTestAuthStore,
  createTestSecrets,
} from '#test/account.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';

const tokenPath = '/auth/oauth/token';

async function startBackend(options?: Partial<ServicesOptions>) {
  const backend = await startTestBackend(options);
  onTestFinished(() => backend.close());
  return backend;
}

describe('the local account', () => {
  it('is the only one offered, and can be renamed', async () => {
    const backend = await startBackend({ hasTestAccounts: false });
    const manager = createTestAuthManager({ backend });
    const authUrl = await manager.startBrowserLogin();
    const page = await (await backend.fetch(authUrl)).text();
    expect(page).toContain('Continue as Alex');
    expect(page).not.toMatch(/Robin|Harbour/);
    await chooseIdentity(backend, 'local')(authUrl);
    await manager.waitForLogin();
    const scope = manager.requireLocalIdentityScope();
    expect(manager.getUser()?.name).toBe('Alex');

    await manager.renameUser('Mira');
    expect(await manager.refreshAccountStatus()).toMatchObject({ name: 'Mira' });
    expect(manager.requireLocalIdentityScope()).toBe(scope);
  });

  it.each([
    [0, 'v2:["zevudazev-ud-prod","personal","user-local",null]'],
    [1, 'v2:["zevudazev-ud-prod","organization","user-local","org-harbour"]'],
  ])('keeps identity %i of an earlier release and updates its name', async (index, identityKey) => {
    const backend = await startBackend({ hasTestAccounts: false });
    const { accessToken, refreshToken, identity } = backend.signIn(
      backend.accounts.identities[index],
    );
    const { id: orgId = null, teamId = null } = identity.organization ?? {};
    const record = {
      schemaVersion: 2,
      token: accessToken,
      expiresAt: new Date(Date.now() + 3_600_000).toISOString(),
      refreshToken,
      refreshStrategy: 'oauth',
      oauthClientId: 'nuvikwork-desktop-app',
      endpoints: {
        protocol: 'native-oauth-iam-business',
        authOrigin: 'https://account.nuvikwork.test',
        apiOrigin: 'https://api.nuvikwork.test',
      },
      authRealm: 'standard',
      user: { id: 'user-local', name: 'Local user', isBiz: orgId !== null, orgId, teamId },
      identityVersion: 0,
      loginTimestamp: Date.now(),
      verifiedAt: Date.now(),
      access: 'allowed',
    };
    const directory = temporaryDirectory();
    const bytes = createTestSecrets(directory).encrypt(JSON.stringify(record));
    writeFileSync(path.join(directory, 'auth.dat'), bytes);

    const manager = createTestAuthManager({ backend, directory });
    await manager.restore();
    await eventually(() => manager.getUser()?.name).toBe('Alex');
    expect(await manager.refresh()).toBe(true);
    expect(manager.requireLocalIdentityScope().identityKey).toBe(identityKey);
    await manager.dispose();
    expect((await createTestAuthStore(directory).load())?.token).toBe(manager.getAccessToken());
  });
});

it('records one final event for a sign-in that a PAT login cancels', async () => {
  const backend = await startBackend();
  const events: object[] = [];
  const manager = createTestAuthManager({ backend, track: (event) => events.push(event) });
  await manager.startBrowserLogin();
  await expect(manager.waitForLogin({ expectedAuthUrl: 'https://old.example' })).rejects.toThrow(
    'login attempt cancelled or superseded',
  );
  await manager.loginWithPAT(backend.accounts.issuePersonalToken(backend.accounts.identities[0]));
  expect(events).toMatchObject([
    { event_type: 'auth_login_start' },
    { event_type: 'auth_login_cancelled', phase: 'poll', reason: 'cancelled' },
  ]);
});

describe('the device flow', () => {
  it('polls through an outage, then refreshes at the premium origin after a restart', async () => {
    const backend = await startBackend();
    const { faultInjector } = backend;
    const directory = temporaryDirectory();
    const manager = createTestAuthManager({ backend, directory });
    const polls = () => faultInjector.received.filter((request) => request.path === tokenPath);
    faultInjector.arrange([{ path: tokenPath, status: 503 }]);
    const authUrl = await manager.startBrowserLogin({ realm: 'premiumIam' });
    await eventually(() => polls().length).toBeGreaterThan(1);
    await chooseIdentity(backend, 'local-harbour')(authUrl);
    await manager.waitForLogin();
    expect(manager.getCommittedAuthContextSnapshot()?.isPremiumEdition).toBe(true);
    await manager.dispose();

    const restarted = createTestAuthManager({ backend, directory });
    await restarted.restore();
    expect(await restarted.refresh()).toBe(true);
    expect(`https://${polls().at(-1)?.host}`).toBe(premiumOrigins.production);
    expect(restarted.requireLocalIdentityScope().identityKey).toContain('premium-origin:');
  });

  it('ends when the user declines', async () => {
    const backend = await startBackend();
    const manager = createTestAuthManager({ backend, browser: chooseIdentity(backend, '') });
    await manager.startBrowserLogin({ realm: 'premiumIam' });
    await expect(manager.waitForLogin()).rejects.toMatchObject({ code: 'LOGIN_CANCELLED' });
  });
});

describe('the QR sign-in', () => {
  async function findFreePort(): Promise<number> {
    const server = createServer();
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    const { port } = server.address() as AddressInfo;
    await new Promise((resolve) => server.close(resolve));
    return port;
  }

  async function startQrLogin() {
    const redeemAuthCode = async (code: string) => (code === 'scan/1' ? 'robin' : undefined);
    const backend = await startBackend({ messenger: { clientId: '</script>', redeemAuthCode } });
    const { login } = createNonProductionDeployment('test', nonProductionOrigins.test.web);
    const redirectUri = `http://127.0.0.1:${await findFreePort()}/tamblo/callback`;
    const tambloLoopback = { ...login.tambloLoopback!, redirectUri };
    const manager = createTestAuthManager({ backend, login: { ...login, tambloLoopback } });
    const authUrl = await manager.startBrowserLogin({ method: 'qr' });
    return { manager, authUrl };
  }

  /** Runs the page's script with a messenger that reports a scan. Returns the text that the page shows. */
  async function scan(authUrl: string, authCode: string): Promise<string> {
    const html = await (await fetch(authUrl)).text();
    const script = /<script nonce="[^"]+">([^]*?)<\/script>/.exec(html)?.[1] ?? '';
    const document = { body: { textContent: '' } };
    const window = {
      addEventListener() {},
      TambloFrameLogin: (
        _frame: object,
        _parameters: object,
        onScan: (result: object) => unknown,
      ) => onScan({ authCode }),
    };
    const fetchFromPage = (url: string) => fetch(new URL(url, authUrl));
    await runInNewContext(script, { window, document, URLSearchParams, fetch: fetchFromPage });
    return document.body.textContent;
  }

  it('signs in the user who scanned the code', async () => {
    const { manager, authUrl } = await startQrLogin();
    const forged = new URL('/tamblo/callback?authCode=scan/1&state=guess', authUrl);
    expect((await fetch(forged)).status).toBe(404);
    expect(await scan(authUrl, 'scan%2F1')).toContain('You can close this page');
    await manager.waitForLogin();
    expect(await manager.refresh()).toBe(true);
    expect(manager.getUser()?.name).toBe('Robin');
  });

  it('fails for a code that the messenger does not know', async () => {
    const { manager, authUrl } = await startQrLogin();
    await scan(authUrl, 'unknown');
    await expect(manager.waitForLogin()).rejects.toMatchObject({ code: 'UNAUTHORIZED' });
  });

  it('is refused by a deployment without messenger settings', async () => {
    const manager = createTestAuthManager({ backend: await startBackend() });
    await expect(manager.startBrowserLogin({ method: 'qr' })).rejects.toThrow(
      'Tamblo loopback is not configured',
    );
  });
});

describe('a web identity session', () => {
  async function startSession() {
    const backend = await startBackend();
    const directory = temporaryDirectory();
    const browser = chooseIdentity(backend, 'local-harbour');
    const manager = createTestAuthManager({ backend, directory, browser });
    await manager.waitForLogin({ expectedAuthUrl: await manager.startBrowserLogin() });
    expect(await manager.startWebIdentitySession()).toBe(true);
    return { backend, directory, manager };
  }

  it('pauses the identity while it is restored, and resumes the same scope', async () => {
    const { backend, manager } = await startSession();
    const scope = manager.requireLocalIdentityScope();
    const context = manager.getAuthRuntimeLaunchContextSnapshot();
    const rejectedToken = manager.getAccessToken()!;
    const respond = backend.faultInjector.hold({ path: '/auth/web/identity' });
    const refreshing = manager.ensureFreshAccessToken({ forceRefresh: true });
    await eventually(() => manager.webIdentityOperationCredential()).not.toBeNull();
    expect(manager.getAccessToken()).toBeNull();
    expect(manager.getAuthRuntimeLaunchContextSnapshot()).toBeNull();
    expect(manager.getRecoverableAuthRuntimeContextSnapshot()).toEqual(context);
    expect(manager.getBusinessIdentityReadiness().state).toBe('recovering');

    respond();
    const headers = { authorization: `Bearer ${await refreshing}` };
    expect((await backend.fetch(`${serviceOrigins.api}/user/info`, { headers })).status).toBe(200);
    expect(manager.requireLocalIdentityScope()).toBe(scope);
    expect(manager.checkUnauthorizedSource({ rejectedToken })).toEqual({
      token: null,
      failureReason: 'transient',
    });
  });

  it('requires a new sign-in if the website returns another identity', async () => {
    const { backend, directory, manager } = await startSession();
    backend.faultInjector.arrange([{ path: '/user/info', body: { user_id: 'x', is_biz: false } }]);
    expect(await manager.refreshWithResult()).toMatchObject({
      ok: false,
      credentialRejected: true,
    });
    await manager.dispose();
    const restarted = createTestAuthManager({ backend, directory });
    await restarted.restore();
    expect(restarted.getWebIdentityRecoveryStatus()).toBe('reauth_required');
    expect(restarted.isAuthenticated()).toBe(false);
  });
});
