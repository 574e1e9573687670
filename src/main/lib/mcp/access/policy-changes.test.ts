import { setImmediate } from 'node:timers/promises';
import { expect, it, vi } from 'vitest';
import type { ShellWindow } from '#platform/shell/api.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { ConnectorReconciler, createBuiltinPolicyChangeBroadcast } from './policy-changes.ts';

it('reconciles connectors one at a time, past failures, and only with an identity', async () => {
  const events: string[] = [];
  let isSignedIn = true;
  const reconciler = new ConnectorReconciler({
    captureProviderStartupOperation: (operation) => (isSignedIn ? operation : undefined),
    log,
  });
  const slowFailure = async (): Promise<void> => {
    await setImmediate();
    events.push('first');
    throw new Error('no');
  };
  void reconciler.reconcile('policy', [['a', slowFailure]]);
  void reconciler.reconcile('policy', [['b', async () => void events.push('second')]]);
  isSignedIn = false;
  await reconciler.reconcile('policy', [['c', async () => void events.push('dropped')]]);
  expect(events).toEqual(['first', 'second']);
});

it('tells every open window about a policy change although one of them fails', () => {
  const send = vi.fn<() => void>().mockImplementationOnce(() => {
    throw new Error('gone');
  });
  const windows = () =>
    [false, true, false].map(
      (isClosed) => ({ isClosed, page: { send } }) as unknown as ShellWindow,
    );
  const snapshot = { items: [], revision: 1 };
  createBuiltinPolicyChangeBroadcast({ windows, log })({ previous: snapshot, current: snapshot });
  expect(send).toHaveBeenCalledTimes(2);
});
