import { expect, test } from 'vitest';
import { sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { signInTestAccount } from '#test/account.ts';
import { CloudContext } from './cloud-context.ts';
import { CloudTaskError } from './cloud-task-error.ts';

test('a credential serves one identity, and is stale as soon as another one is active', async () => {
  const { backend, manager, signInAs } = await signInTestAccount();
  const context = new CloudContext(manager);
  const { ready, scope } = context.getScopeSnapshot();
  expect(ready).toBe(true);
  const result = await context.acquireScopedCredential(scope);
  if (result.kind !== 'ready') throw new Error(result.kind);
  const { lease, owner } = result.credential;
  expect(owner).toEqual({ userId: backend.accounts.identities[0]!.userId });
  expect(lease).toMatchObject({ token: manager.getAccessToken(), scope });
  expect([context.isCurrent(lease), context.canUseCloudFiles(scope)]).toEqual([true, true]);
  expect(await context.acquireCredential(scope, AbortSignal.abort())).toEqual({ kind: 'aborted' });

  const revision = context.getCredentialRevision();
  const { sidebarAuthorization } = context.getTaskContextSnapshot();
  const authorizations = new Set<object>();
  const stop = context.onSidebarAuthorizationChanged(() =>
    authorizations.add(context.getTaskContextSnapshot().sidebarAuthorization),
  );
  await signInAs('robin');
  stop();
  expect(authorizations.size).toBeGreaterThan(0);
  expect(authorizations).not.toContain(sidebarAuthorization);
  expect(context.getCredentialRevision()).not.toBe(revision);
  expect(context.isCurrent(lease)).toBe(false);
  expect(sameCloudScope(scope, context.getScopeSnapshot().scope)).toBe(false);
  const stale = { kind: 'error', code: 'STALE_CONTEXT' };
  expect(await context.acquireCredential(scope)).toEqual(stale);
  const late = context.acquireCredential(context.getScopeSnapshot().scope);
  await manager.logout();
  expect(await late).toMatchObject(stale);
  expect(context.getScopeSnapshot().ready).toBe(false);
  expect(await context.acquireCredential(context.getScopeSnapshot().scope)).toEqual({
    kind: 'error',
    code: 'AUTH_REQUIRED',
  });
});

test('an error names the code for pages', async () => {
  const error = new CloudTaskError('TASK_BUSY', { cloudAttemptId: 'a' });
  expect(error.trpcDetails).toEqual({ cloudErrorCode: 'TASK_BUSY', cloudAttemptId: 'a' });
});
