import { expect, it, onTestFinished } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { chooseIdentity, createTestAuthManager } from '#test/account.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { getFeedbackDiagnosticAccountScope } from './account-scope.ts';

it('names the same owner after a restart with a session that has ended', async () => {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const directory = temporaryDirectory();
  const first = createTestAuthManager({
    backend,
    directory,
    browser: chooseIdentity(backend, 'local'),
  });
  await first.startBrowserLogin();
  await first.waitForLogin();
  const owner = getFeedbackDiagnosticAccountScope(first);
  first['updateCredential']({
    schemaVersion: 3,
    webIdentitySession: { sessionId: 'ended', phase: 'reauth_required' },
  });
  await first.dispose();
  const second = createTestAuthManager({ backend, directory });
  await second.restore();
  expect(second.getActiveIdentity()).toBeNull();
  expect(getFeedbackDiagnosticAccountScope(second)).toBe(owner);
});
