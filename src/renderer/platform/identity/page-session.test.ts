import { expect, it, onTestFinished, vi } from 'vitest';
import { connectTestProcedures } from '#renderer/test/main-process.ts';
import { signedInAccount } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import { testIdentityScope } from '#test/identity.ts';
import { PageIdentityScope, type AccountStatus } from './page-identity-scope.ts';
import { createPageSession } from './page-session.ts';

function accountOf(name: string): AccountStatus {
  const scope = testIdentityScope(name);
  return { ...signedInAccount, localIdentity: { state: 'active', scope, validUntil: null } };
}

it('ends with its identity and hears only what is meant for it', async () => {
  const titles = new Emitter<object>();
  vi.stubGlobal('desktopApi', { onChatTitleUpdated: titles.on });
  onTestFinished(() => void vi.unstubAllGlobals());
  let account = accountOf('ann');
  const identity = new PageIdentityScope({
    readStatus: async () => account,
    onStatusChanged: () => () => {},
    log: silentLogger,
  });
  await identity.refresh();
  const session = createPageSession(identity, connectTestProcedures({}));
  const heard = vi.fn<(event: object) => void>();
  session.onDesktopEvent('onChatTitleUpdated', heard);

  titles.emit({ title: 'Hers', identityScope: testIdentityScope('ann') });
  titles.emit({ title: 'His', identityScope: testIdentityScope('bob') });
  expect(heard.mock.calls).toEqual([[expect.objectContaining({ title: 'Hers' })]]);

  await identity.refresh();
  expect(session.isCurrent()).toBe(true);
  account = accountOf('bob');
  await identity.refresh();
  expect(session.isCurrent()).toBe(false);
  titles.emit({ title: 'Late', identityScope: testIdentityScope('ann') });
  expect(heard).toHaveBeenCalledOnce();
});

it('believes the latest reading, not the slowest', async () => {
  let answerFirst = (_account: AccountStatus): void => {};
  const first = new Promise<AccountStatus>((resolve) => (answerFirst = resolve));
  const readings = [first, Promise.resolve(accountOf('bob'))];
  const identity = new PageIdentityScope({
    readStatus: () => readings.shift()!,
    onStatusChanged: () => () => {},
    log: silentLogger,
  });
  const slow = identity.refresh();
  await identity.refresh();
  answerFirst(accountOf('ann'));
  await slow;
  expect(identity.scope).toEqual(testIdentityScope('bob'));
});
