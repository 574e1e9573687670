import { expect, it, onTestFinished } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { silentLogger } from '#shared/logger.ts';
import { createTestAuthManager } from '#test/account.ts';
import { eventually } from '#test/eventually.ts';
import { injectPatIfPresent } from './pat-injection.ts';

it('signs in with a personal access token and reuses it to refresh', async () => {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const pat = backend.accounts.issuePersonalToken(backend.accounts.identities[1]!);
  const manager = createTestAuthManager({ backend });
  const inject = (DOVRI_PAT?: string) =>
    injectPatIfPresent({ manager, readEnvironment: () => ({ DOVRI_PAT }), log: silentLogger });
  expect(await inject()).toBe('skipped');
  expect(await inject('guess')).toBe('failed-credential');
  backend.faultInjector.arrange([{ path: '/auth/oauth/token', status: 503 }]);
  expect(await inject(pat)).toBe('failed-transient');
  expect(await inject(pat)).toBe('logged-in');
  expect(await inject(pat)).toBe('skipped');

  backend.accounts.expireTokens();
  expect(await manager.calibrateIdentity()).toBe('success');
  expect(manager.getUser()).toMatchObject({ orgName: 'Harbour Studio' });
  await expect(manager.loginWithPAT(' ')).rejects.toMatchObject({ code: 'INVALID_PAT' });
  expect(manager.isAuthenticated()).toBe(true);
});

it('lets the later of two attempts win, whichever finishes first', async () => {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const { accounts, faultInjector } = backend;
  const [alex, , robin] = accounts.identities.map((identity) =>
    accounts.issuePersonalToken(identity),
  );
  const manager = createTestAuthManager({ backend });
  const answer = faultInjector.hold({ path: '/user/info' });
  const overtaken = manager.loginWithPAT(alex!).catch((error: unknown) => error);
  await eventually(() => faultInjector.received.at(-1)?.path).toBe('/user/info');
  await manager.loginWithPAT(robin!);
  answer();
  expect(await overtaken).toMatchObject({ code: 'IDENTITY_SCOPE_STALE' });
  expect(manager.getUser()?.name).toBe('Robin');
});
