import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import { captureLocalIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { Fault } from '#services/local-backend/core/fault-injector.ts';
import { startTestBackend, type TestBackend } from '#services/local-backend/test-backend.ts';
import { chooseIdentity, createTestAuthManager, signInTestAccount } from '#test/account.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { AuthManager } from './auth-manager.ts';

const userInfo = { method: 'GET', path: '/user/info' };

async function startBackend(): Promise<TestBackend> {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  return backend;
}

async function signIn(manager: AuthManager): Promise<void> {
  await manager.login.start();
  await manager.login.wait();
}

const tokenRequests = ({ faultInjector }: TestBackend) =>
  faultInjector.received.filter((request) => request.path === '/auth/oauth/token');

it('is still signed in after a restart, without a network and with no readable token on the disk', async () => {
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

it('does not renew for ever when even new tokens are refused', async () => {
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

describe('a sign-in service in trouble', () => {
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

  it('is no reason to sign anybody out', async () => {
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
    const authUrl = await manager.login.start();
    await Promise.all([
      expect(manager.login.wait()).rejects.toMatchObject(cancelled),
      manager.login.start(),
    ]);
    await expect(chooseIdentity(backend)(authUrl)).rejects.toThrow('fetch failed');
  });

  it('ends when the user cancels it in the browser, and for nobody else', async () => {
    const backend = await startBackend();
    const manager = createTestAuthManager({ backend });
    const authUrl = await manager.login.start();
    const callback = new URL(new URL(authUrl).searchParams.get('redirect_uri') ?? '');
    callback.search = 'state=guessed&error=access_denied';
    expect((await fetch(callback)).status).toBe(404);
    expect(manager.login.pendingUrl).toBe(authUrl);
    await Promise.all([
      expect(manager.login.wait()).rejects.toMatchObject(cancelled),
      chooseIdentity(backend, '')(authUrl),
    ]);
    expect(manager.login.pendingUrl).toBeUndefined();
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

it('drops what the account service says of somebody who has gone meanwhile', async () => {
  const { backend, manager, signInAs } = await signInTestAccount();
  const answer = backend.faultInjector.hold({ path: '/user/info' });
  const late = manager.calibrateIdentity();
  await signInAs('robin');
  answer();
  expect(await late).toBe('stale');
  expect(manager.getUser()).toMatchObject({ name: 'Robin' });
});

it('follows the account to another team, and ends where the organisation says no', async () => {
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

  it('work goes on once the same person has signed in again', async () => {
    const { manager, isSamePerson, scope, resumed } = await endSignIn();
    expect(isSamePerson()).toBe(false);
    await signIn(manager);
    await resumed;
    expect(captureLocalIdentityScope(scope)).toEqual(scope);
    expect(isSamePerson()).toBe(true);
  });

  it('work of one person never goes on as another', async () => {
    const { isSamePerson, resumed, signInAs } = await endSignIn();
    await Promise.all([expect(resumed).rejects.toThrow('IDENTITY_SCOPE_STALE'), signInAs('robin')]);
    expect(isSamePerson()).toBe(false);
  });
});
