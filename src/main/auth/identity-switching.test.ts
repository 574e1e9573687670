import { describe, expect, it, onTestFinished } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { chooseIdentity, createTestAuthManager, signInTestAccount } from '#test/account.ts';
import { eventually } from '#test/eventually.ts';
import { testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { exactIdentity } from './identity-switch/identity-context.ts';
import { IdentitySwitchTasks } from './identity-switch/switch-tasks.ts';

const organization = { target: 'biz', orgId: 'org-harbour', teamId: 'team-harbour' } as const;
const exchange = '/auth/oauth/session';

describe('switching the identity', () => {
  it('lasts through a refresh and a restart, and can be reversed', async ({ onTestFinished }) => {
    const backend = await startTestBackend();
    onTestFinished(() => backend.close());
    const directory = temporaryDirectory();
    const manager = createTestAuthManager({ backend, directory, browser: chooseIdentity(backend) });
    await manager.startBrowserLogin();
    await manager.waitForLogin();
    const personal = manager.requireLocalIdentityScope();
    const heard: unknown[] = [];
    manager.onAuthContextChanged(({ reason }) => {
      heard.push([reason, manager.getLocalIdentityStatus().state]);
    });

    expect(await manager.switchIdentity(organization)).toMatchObject(organization);
    expect(heard).toEqual([['identity-switch', 'active']]);
    expect(() => manager.assertLocalIdentityScope(personal)).toThrow('IDENTITY_SCOPE_STALE');
    await manager.dispose();

    const restarted = createTestAuthManager({ backend, directory });
    await restarted.restore();
    await restarted.refresh();
    expect(await restarted.refreshAccountStatus()).toMatchObject({ orgId: 'org-harbour' });
    await restarted.switchIdentity({ target: 'c' });
    expect(restarted.requireLocalIdentityScope().identityKey).toBe(personal.identityKey);
  });

  it('recovers from one 401', async () => {
    const { backend, manager } = await signInTestAccount();
    backend.accounts.expireTokens();
    expect(await manager.switchIdentity(organization)).toMatchObject(organization);
  });

  it.each([
    ['a second 401', { path: exchange, status: 401, times: 2 }, organization, 'UNAUTHORIZED'],
    ['a team of others', undefined, { ...organization, teamId: 'other' }, 'SERVER_ERROR'],
    ['another user', undefined, { ...organization, userId: 'other' }, 'IDENTITY_MISMATCH'],
    ['another organisation', undefined, { ...organization, orgId: 'other' }, 'MALFORMED_RESPONSE'],
  ])('keeps the current identity after %s', async (_name, fault, target, code) => {
    const { backend, manager } = await signInTestAccount();
    const scope = manager.requireLocalIdentityScope();
    if (fault) backend.faultInjector.arrange([fault]);
    await expect(manager.switchIdentity(target)).rejects.toMatchObject({ code });
    expect(manager.requireLocalIdentityScope()).toBe(scope);
  });

  it('is superseded by a sign-out', async () => {
    const { backend, manager } = await signInTestAccount();
    const respond = backend.faultInjector.hold({ path: exchange });
    const outcome = manager.switchIdentity(organization).catch((error: unknown) => error);
    expect(manager.authOperationIdentityFingerprint()).toBeNull();
    await manager.logout();
    respond();
    expect(await outcome).toMatchObject({ message: 'identity switch was superseded' });
    expect(manager.getLocalIdentityStatus().state).toBe('signed_out');
  });

  it('is superseded by a sign-in that was waiting for the user', async () => {
    const backend = await startTestBackend();
    onTestFinished(() => backend.close());
    let authUrl = '';
    const browser = async (url: string): Promise<void> => void (authUrl = url);
    const manager = createTestAuthManager({ backend, browser });
    await manager.startBrowserLogin();
    await chooseIdentity(backend)(authUrl);
    await manager.waitForLogin();

    await manager.startBrowserLogin();
    const path = '/biz/user/v1/access-status';
    const respond = backend.faultInjector.hold({ path });
    const outcome = manager.switchIdentity(organization).catch((error: unknown) => error);
    await eventually(() => backend.faultInjector.received.map((sent) => sent.path)).toContain(path);
    await chooseIdentity(backend, 'robin')(authUrl);
    await manager.waitForLogin();
    const user = manager.getUser();
    respond();
    expect(await outcome).toMatchObject({ message: 'identity switch was superseded' });
    expect(manager.getUser()).toEqual(user);
  });

  it('needs a complete identity', () => {
    const member = { id: 'ann', isBiz: true, orgId: 'org', teamId: null };
    expect(() => exactIdentity(member)).toThrow('enterprise identity is incomplete');
  });

  it('waits for all tasks to stop before it reports the first failure', async () => {
    const tasks = new IdentitySwitchTasks({ isCurrent: () => true });
    let isStopped = false;
    tasks.register({ count: () => 1, stop: () => Promise.reject(new Error('first')) });
    tasks.register({
      count: () => 2,
      stop: () => new Promise(setImmediate).then(() => (isStopped = true)),
    });
    expect(await tasks.getIdentitySwitchTaskImpact(testIdentityScope())).toEqual({
      runningTasks: 3,
    });
    await expect(tasks.stopIdentitySwitchTasks(testIdentityScope())).rejects.toThrow('first');
    expect(isStopped).toBe(true);
  });
});

describe('identity lookups', () => {
  it('do not answer for an identity that has changed', async () => {
    const { backend, manager } = await signInTestAccount();
    const path = '/auth/oauth/directory';
    expect(await manager.getPersonalIdentityId()).toBe('user-local');
    const respond = backend.faultInjector.hold({ path });
    const outcome = manager.getPersonalIdentityId().catch((error: unknown) => error);
    const requests = () => backend.faultInjector.received.filter((sent) => sent.path === path);
    await eventually(requests).toHaveLength(2);
    await manager.switchIdentity(organization);
    respond();
    expect(await outcome).toMatchObject({ code: 'IDENTITY_SELECTION_REQUIRED' });
  });

  it('name the same person in telemetry under both identities', async () => {
    const { manager } = await signInTestAccount();
    const reference = manager.peekMigrationTelemetryAccountRef();
    expect(reference).toMatch(/^[0-9a-f]{64}$/);
    await manager.switchIdentity(organization);
    expect(manager.peekMigrationTelemetryAccountRef()).toBeNull();
    expect(await manager.getMigrationTelemetryAccountRef()).toBe(reference);
  });
});
