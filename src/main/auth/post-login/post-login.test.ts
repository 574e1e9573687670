import { expect, it, onTestFinished, vi } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { chooseIdentity, createTestAuthManager, createTestAuthStore } from '#test/account.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { AuthManager } from '../auth-manager.ts';
import { PostLoginHookManager } from './hook-manager.ts';
import { registerProfilePostLoginHooks } from './profile-hooks.ts';
import { startPostLoginHooks } from './start.ts';

type AuthContextCommit = Parameters<Parameters<AuthManager['onAuthContextCommitted']>[0]>[0];

it('runs each hook once for the sign-ins that it asks for, whatever other hooks do', async () => {
  const manager = new PostLoginHookManager({ log });
  const runs: string[] = [];
  const record = (id: string) => async (user: { userId: string }, reason: string) =>
    void runs.push(`${id} ${user.userId} ${reason}`);
  manager.register({ name: 'failing', onLogin: () => Promise.reject(new Error('no')) });
  manager.register({ name: 'hanging', onLogin: () => new Promise(() => {}) });
  const postLoginHooks = [
    { id: 'failing', run: () => Promise.reject(new Error('no')) },
    { id: 'login', reasons: ['login'] as const, run: record('login') },
    { id: 'any', run: record('any') },
  ];
  registerProfilePostLoginHooks({ postLoginHooks }, manager, log);
  registerProfilePostLoginHooks({ postLoginHooks }, manager, log);
  const committed = new Emitter<AuthContextCommit>();
  startPostLoginHooks({ onAuthContextCommitted: committed.on }, manager);
  for (const reason of ['restored', 'credential-refresh', 'identity-calibrated', 'login']) {
    committed.emit({ reason, snapshot: { accountId: 'ann' } } as AuthContextCommit);
  }
  expect(runs).toEqual([]);
  await vi.waitFor(() =>
    expect(runs).toEqual(['any ann restored', 'login ann login', 'any ann login']),
  );
});

it('runs the hooks once for a stored sign-in that had to be verified again', async () => {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const directory = temporaryDirectory();
  const first = createTestAuthManager({ backend, directory, browser: chooseIdentity(backend) });
  await first.startBrowserLogin();
  await first.waitForLogin();
  await first.dispose();
  const store = createTestAuthStore(directory);
  await store.save({ ...(await store.load())!, verifiedAt: 0 });

  const hooks = new PostLoginHookManager({ log });
  const reasons: string[] = [];
  hooks.register({
    name: 'record',
    onLogin: async (_user, { reason }) => void reasons.push(reason),
  });
  const restarted = createTestAuthManager({ backend, directory });
  startPostLoginHooks(restarted, hooks);
  await restarted.refreshLocalIdentityStatus();
  await restarted.refreshLocalIdentityStatus();
  expect(reasons).toEqual(['restored']);
});
