import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { captureLocalIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { Fault } from '#services/local-backend/core/fault-injector.ts';
import { SecretBox } from '#platform/shell/native/secret-box.ts';
import { startTestBackend, type TestBackend } from '#services/local-backend/test-backend.ts';
import { silentLogger } from '#shared/logger.ts';
import {
  chooseIdentity,
  createTestAuthManager,
  createTestAuthStore,
  signInTestAccount,
} from '#test/account.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { AuthError } from './auth-error.ts';
import type { AuthManager } from './auth-manager.ts';

const userInfo = { method: 'GET', path: '/user/info' };

async function startBackend(): Promise<TestBackend> {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  return backend;
}

async function signIn(manager: AuthManager): Promise<void> {
  await manager.startBrowserLogin();
  await manager.waitForLogin();
}

const tokenRequests = ({ faultInjector }: TestBackend) =>
  faultInjector.received.filter((request) => request.path === '/auth/oauth/token');

it('stays signed in after an offline restart, with no readable token on disk', async () => {
  const backend = await startBackend();
  const directory = temporaryDirectory();
  const manager = createTestAuthManager({
    backend,
    directory,
    browser: chooseIdentity(backend, 'local-harbour'),
  });
  const quit = manager.start();
  await signIn(manager);
  const { identityKey } = captureLocalIdentityScope();
  const token = (await manager.ensureFreshAccessToken({ forceRefresh: true })) ?? '';
  expect(token).not.toBe('');
  await quit();
  for (const file of readdirSync(directory)) {
    const content = readFileSync(path.join(directory, file), 'latin1');
    expect(content).not.toContain(token.slice(0, 20));
  }

  const offline = { fetch: () => Promise.reject(new TypeError('fetch failed')) };
  const restarted = createTestAuthManager({ backend: offline, directory });
  await restarted.restore();
  expect(restarted.getAccessToken()).toBe(token);
  expect(restarted.getUser()).toMatchObject({ name: 'Alex', orgName: 'Harbour Studio' });
  expect(captureLocalIdentityScope().identityKey).toBe(identityKey);
  await restarted.refreshLocalIdentityStatus();
  expect(captureLocalIdentityScope().identityKey).toBe(identityKey);

  await restarted.logout();
  expect(restarted.isAuthenticated()).toBe(false);
  const again = createTestAuthManager({ backend, directory });
  await again.restore();
  expect(again.isAuthenticated()).toBe(false);
});

it('is signed in again once the user has unlocked the keyring', async () => {
  const backend = await startBackend();
  const directory = temporaryDirectory();
  let isLocked = false;
  let password: string | null = null;
  const openKeyring = () => {
    if (isLocked) throw new Error('The keyring is locked');
    return { getPassword: () => password, setPassword: (text: string) => void (password = text) };
  };
  const start = (): AuthManager =>
    createTestAuthManager({
      backend,
      directory,
      browser: chooseIdentity(backend),
      secrets: new SecretBox({
        openKeyring,
        isKeyringUnlocked: async () => !isLocked,
        keyFile: path.join(directory, 'key'),
        log: silentLogger,
      }),
    });
  const first = start();
  await signIn(first);
  await first.dispose();
  isLocked = true;
  const manager = start();
  await manager.restore();
  expect(manager.isAuthenticated()).toBe(false);
  isLocked = false;
  await eventually(() => manager.isAuthenticated()).toBe(true);
  expect(manager.getUser()).toEqual(first.getUser());
});

it('renews the token once for ten requests that are refused, and repeats each once', async () => {
  const { backend, api } = await signInTestAccount();
  backend.accounts.expireTokens();
  const before = backend.faultInjector.received.length;
  const answers = await Promise.all(Array.from({ length: 10 }, () => api.request(userInfo)));
  expect(answers.map(({ status }) => status)).toEqual(Array.from({ length: 10 }, () => 200));
  const paths = backend.faultInjector.received.slice(before).map((request) => request.path);
  expect(paths.filter((name) => name === '/auth/oauth/token')).toHaveLength(1);
  expect(paths.filter((name) => name === '/user/info')).toHaveLength(20);
});

it('throttles refreshes when even new tokens are refused', async () => {
  const { backend, api } = await signInTestAccount();
  backend.faultInjector.arrange([{ path: '/user/info', status: 401, times: 5 }]);
  const before = tokenRequests(backend).length;
  await expect(api.request(userInfo)).rejects.toMatchObject({ status: 401 });
  await expect(api.request(userInfo)).rejects.toMatchObject({ status: 401 });
  await expect(api.request(userInfo, { recoverUnauthorized: false })).rejects.toMatchObject({
    status: 401,
  });
  expect(tokenRequests(backend)).toHaveLength(before + 1);
});

it('renews a refused token after the clock was set back', async () => {
  const { backend, manager, api } = await signInTestAccount();
  await manager.refresh();
  onTestFinished(() => void vi.useRealTimers());
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 8 * 60 * 60_000 });
  backend.accounts.expireTokens();
  expect(await api.request(userInfo)).toMatchObject({ status: 200 });
});

describe('a failing sign-in service', () => {
  const discovery = '/.well-known/openid-configuration';
  const token = '/auth/oauth/token';
  const nonsense = { status: 200, body: '<html>Welcome to our hotel</html>' };

  it.each<[string, Fault]>([
    ['NETWORK', { path: discovery, end: 'cut' }],
    ['SERVER_ERROR', { path: discovery, status: 500 }],
    ['MALFORMED_RESPONSE', { path: discovery, ...nonsense }],
    [
      'MALFORMED_RESPONSE',
      {
        path: discovery,
        body: { issuer: 'https://x.example', authorization_endpoint: 'https://x.example' },
      },
    ],
    ['NETWORK', { path: token, end: 'cut' }],
    ['SERVER_ERROR', { path: token, status: 503 }],
    ['INVALID_GRANT', { path: token, status: 400, body: { error: 'invalid_grant' } }],
    ['MALFORMED_RESPONSE', { path: token, ...nonsense }],
    ['MALFORMED_RESPONSE', { path: token, body: { access_token: 'x', token_type: 'Bearer' } }],
    ['SERVER_ERROR', { path: '/user/info', status: 500 }],
    ['MALFORMED_RESPONSE', { path: '/user/info', ...nonsense }],
  ])('gives %s for %j, and the next try works', async (code, fault) => {
    const backend = await startBackend();
    const manager = createTestAuthManager({ backend, browser: chooseIdentity(backend) });
    backend.faultInjector.arrange([fault]);
    await expect(signIn(manager)).rejects.toMatchObject({
      code,
      trpcDetails: { kind: 'auth', reason: code },
    });
    expect(manager.isAuthenticated()).toBe(false);
    await signIn(manager);
    expect(manager.isAuthenticated()).toBe(true);
  });

  it('does not sign the user out', async () => {
    const { backend, manager, api } = await signInTestAccount();
    backend.accounts.expireTokens();
    backend.faultInjector.arrange([{ path: token, status: 503 }]);
    await expect(api.request(userInfo)).rejects.toMatchObject({ code: 'SERVER_ERROR' });
    expect(manager.getLocalIdentityStatus().state).toBe('active');
    expect(await api.request(userInfo)).toMatchObject({ status: 200 });
  });
});

describe('an attempt to sign in', () => {
  const cancelled = { code: 'LOGIN_CANCELLED' };

  it('ends when another one begins', async () => {
    const backend = await startBackend();
    const manager = createTestAuthManager({ backend });
    const authUrl = await manager.startBrowserLogin();
    await Promise.all([
      expect(manager.waitForLogin()).rejects.toMatchObject(cancelled),
      manager.startBrowserLogin(),
    ]);
    await expect(chooseIdentity(backend)(authUrl)).rejects.toThrow('fetch failed');
  });

  it('ends when the user cancels it in the browser, but not for a forged callback', async () => {
    const backend = await startBackend();
    const manager = createTestAuthManager({ backend });
    const authUrl = await manager.startBrowserLogin();
    const callback = new URL(new URL(authUrl!).searchParams.get('redirect_uri') ?? '');
    callback.search = 'state=guessed&error=access_denied';
    expect((await fetch(callback)).status).toBe(404);
    expect(manager.pendingLoginUrl).toBe(authUrl);
    await Promise.all([
      expect(manager.waitForLogin()).rejects.toMatchObject(cancelled),
      chooseIdentity(backend, '')(authUrl),
    ]);
    expect(manager.pendingLoginUrl).toBeUndefined();
  });
});

it('never repeats a request of one person as another', async () => {
  const { backend, api, signInAs } = await signInTestAccount();
  const answer = backend.faultInjector.hold({ path: '/user/info', status: 401 });
  const asked = api.request(userInfo);
  await signInAs('robin');
  answer();
  await expect(asked).rejects.toMatchObject({ status: 401 });
});

it('drops a calibration result that arrives after another user signed in', async () => {
  const { backend, manager, signInAs } = await signInTestAccount();
  const answer = backend.faultInjector.hold({ path: '/user/info' });
  const late = manager.calibrateIdentity();
  await signInAs('robin');
  answer();
  expect(await late).toBe('stale');
  expect(manager.getUser()).toMatchObject({ name: 'Robin' });
});

it('admits a member whose seat was granted during a verification', async () => {
  const backend = await startBackend();
  backend.accountSettings.update('local-harbour', { hasSeat: false });
  let isHolding = false;
  let release: (() => void) | undefined;
  const fetch: TestBackend['fetch'] = async (...request) => {
    const response = await backend.fetch(...request);
    if (!isHolding || !response.url.endsWith('/access-status')) return response;
    isHolding = false;
    await new Promise<void>((resolve) => (release = resolve));
    return response;
  };
  const browser = chooseIdentity(backend, 'local-harbour');
  const manager = createTestAuthManager({ backend: { fetch }, browser });
  await signIn(manager);
  isHolding = true;
  void manager.refreshLocalIdentityStatus();
  await eventually(() => release).toBeDefined();
  backend.accountSettings.update('local-harbour', { hasSeat: true });
  const refreshing = manager.refreshAccess();
  release?.();
  expect(await refreshing).toBe(true);
  expect(manager.getLocalIdentityStatus().state).toBe('active');
});

it('follows the account to another team, and withholds tokens while access is denied', async () => {
  const { backend, manager } = await signInTestAccount('local-harbour');
  const scope = captureLocalIdentityScope();
  const team = { org_id: 'org-harbour', team_id: 'team-new' };
  const answer = (access: string): Fault[] => [
    { path: '/user/info', body: { data: { user_id: 'user-local', is_biz: true, biz: team } } },
    { path: '/biz/user/v1/access-status', body: { access, ...team } },
  ];
  backend.faultInjector.arrange(answer('allowed'));
  await manager.refreshLocalIdentityStatus();
  expect(() => captureLocalIdentityScope(scope)).toThrow('IDENTITY_SCOPE_STALE');
  expect(manager.getCommittedAuthContextSnapshot()).toMatchObject({ teamId: 'team-new' });

  backend.faultInjector.arrange(answer('denied'));
  await manager.refreshLocalIdentityStatus();
  expect(() => captureLocalIdentityScope()).toThrow('IDENTITY_ACCESS_DENIED');
  expect([manager.getAccessToken(), await manager.ensureFreshAccessToken()]).toEqual([null, null]);
  expect(await manager.ensureFreshAccessTokenResult()).toMatchObject({
    failureReason: 'access_denied',
  });

  backend.faultInjector.arrange(answer('allowed'));
  await manager.refreshLocalIdentityStatus();
  expect(manager.getAccessToken()).not.toBeNull();
});

it('revokes the identity when the access status names another organisation', async () => {
  const { backend, manager } = await signInTestAccount('local-harbour');
  const body = { access: 'allowed', org_id: 'org-other', team_id: 'team-harbour' };
  backend.faultInjector.arrange([{ path: '/biz/user/v1/access-status', body }]);
  await expect(manager.calibrateIdentity()).rejects.toThrow('does not match current identity');
  expect(() => captureLocalIdentityScope()).toThrow('IDENTITY_ACCESS_DENIED');
});

describe('a 401 of the account service', () => {
  it('ends the session if it outlasts a refresh', async () => {
    const { backend, manager } = await signInTestAccount();
    backend.faultInjector.arrange([{ path: '/user/info', status: 401, times: 2 }]);
    expect(await manager.refreshAccountStatus()).toBeNull();
    expect(() => captureLocalIdentityScope()).toThrow('IDENTITY_AUTHORIZATION_PAUSED');
    expect(await manager.ensureFreshAccessTokenResult()).toEqual({
      token: null,
      failureReason: 'credential_rejected',
    });
  });

  it('is ignored if the token was rotated during the request', async () => {
    const { backend, manager } = await signInTestAccount();
    const { faultInjector } = backend;
    const before = faultInjector.received.length;
    faultInjector.arrange([{ path: '/user/info', status: 401 }]);
    const respond = faultInjector.hold({ path: '/user/info', status: 401 });
    const status = manager.refreshAccountStatus();
    // The request, the refresh and the repeated request.
    await eventually(() => faultInjector.received.length).toBe(before + 3);
    await manager.refresh();
    respond();
    expect(await status).toBeNull();
    expect(manager.isAuthenticated()).toBe(true);
  });
});

describe('when the server has ended the sign-in', () => {
  async function endSignIn() {
    const account = await signInTestAccount();
    const scope = captureLocalIdentityScope();
    const { backend, manager, api } = account;
    const context = manager.getCommittedAuthContextSnapshot();
    const isSamePerson = () => context && manager.matchesAuthRuntimeIdentity(context);
    const refused = { status: 400, body: { error: 'invalid_grant' } };
    backend.accounts.expireTokens();
    backend.faultInjector.arrange([{ path: '/auth/oauth/token', ...refused }]);
    await expect(api.request(userInfo)).rejects.toMatchObject({ status: 401 });
    expect(manager.isAuthenticated()).toBe(false);
    expect(() => captureLocalIdentityScope()).toThrow('IDENTITY_AUTHORIZATION_PAUSED');
    return { ...account, isSamePerson, scope, resumed: waitForChatIdentityScope(scope) };
  }

  it('resumes paused work when the same user signs in again', async () => {
    const { manager, isSamePerson, scope, resumed } = await endSignIn();
    expect(isSamePerson()).toBe(false);
    await signIn(manager);
    await resumed;
    expect(captureLocalIdentityScope(scope)).toEqual(scope);
    expect(isSamePerson()).toBe(true);
  });

  it('never resumes paused work as another user', async () => {
    const { isSamePerson, resumed, signInAs } = await endSignIn();
    await Promise.all([expect(resumed).rejects.toThrow('IDENTITY_SCOPE_STALE'), signInAs('robin')]);
    expect(isSamePerson()).toBe(false);
  });
});

it('stores a refresh that is still running at quit', async () => {
  const backend = await startBackend();
  const directory = temporaryDirectory();
  const manager = createTestAuthManager({ backend, directory, browser: chooseIdentity(backend) });
  await signIn(manager);
  const before = manager.getAccessToken();
  const refreshing = manager.refresh();
  await manager.dispose();
  const stored = await createTestAuthStore(directory).load();
  await refreshing;
  expect(stored?.token).not.toBe(before);
  expect(stored?.token).toBe(manager.getAccessToken());
});

it('announces no expiry while nobody is signed in', async () => {
  const { manager } = await signInTestAccount();
  await manager.logout();
  const heard: string[] = [];
  manager.onAuthExpired(() => heard.push('expired'));
  expect(await manager.recoverAccessForBootstrap()).toBe(false);
  expect(heard).toEqual([]);
});

it("fails a request with its guard's error after a sign-out", async () => {
  const { manager, api } = await signInTestAccount();
  const scope = captureLocalIdentityScope();
  await manager.logout();
  const beforeSend = () => manager.assertLocalIdentityScope(scope);
  await expect(api.request(userInfo, { beforeSend })).rejects.toThrow('IDENTITY_SCOPE_STALE');
});

it('invalidates an operation guard when a sign-in attempt begins, even if it fails', async () => {
  const { manager } = await signInTestAccount();
  const isSame = manager.captureAuthOperationIdentity();
  await expect(manager.runLoginAttempt(() => Promise.reject(new Error('no')))).rejects.toThrow(
    'no',
  );
  expect([manager.isAuthenticated(), isSame?.()]).toEqual([true, false]);
});

it('asks for the password of another account, and ends its session even if it cannot be read', async () => {
  const backend = await startBackend();
  let page = '';
  const manager = createTestAuthManager({
    backend,
    async browser(authUrl) {
      page = authUrl;
      expect(backend.accounts.sessionsOf('user-robin')).toEqual([]);
      await chooseIdentity(backend, 'robin')(authUrl);
    },
  });
  const signal = new AbortController().signal;
  backend.faultInjector.arrange([{ path: '/user/info', status: 400 }]);
  const verifying = manager.verifyOtherAccount({ signal, onRefused() {} });
  await expect(verifying).rejects.toThrow(AuthError);
  expect(new URL(page).searchParams.get('prompt')).toBe('login');
  await eventually(() => backend.accounts.sessionsOf('user-robin')).toEqual([]);
});
