import { expect, test } from 'vitest';
import type { BusinessIdentityReadiness } from '#main/auth/readiness.ts';
import { watchArtifactReadRecovery } from './identity-boundary.ts';

type Change = Partial<BusinessIdentityReadiness & { mode: string; isReadStale: boolean }>;

test.for<[string, Change[], string[]]>([
  ['a recovery', [{ state: 'recovering' }, { state: 'ready' }, {}], ['recovered']],
  ['no change', [{}], []],
  ['another mode', [{ state: 'recovering' }, { mode: 'shop' }, { state: 'ready' }], ['lost']],
  ['another identity', [{ boundaryKey: 'b' }], ['lost']],
  ['a sign-out', [{ state: 'unavailable' }, {}], ['lost']],
  [
    'a paused read',
    [
      { state: 'recovering', isReadStale: true },
      { state: 'ready', isReadStale: false },
    ],
    ['recovered'],
  ],
  ['a stale read', [{ isReadStale: true }], ['lost']],
])('a read is told about %s', ([, changes, expected]) => {
  const now: Required<Change> = {
    boundaryKey: 'a',
    state: 'ready',
    mode: 'standard',
    isReadStale: false,
  };
  const listeners = new Set<() => void>();
  const on = (listener: () => void) => (
    listeners.add(listener),
    () => void listeners.delete(listener)
  );
  const accounts = {
    getBusinessIdentityReadiness: () => ({ ...now }),
    onAuthReadinessChanged: on,
    onLocalIdentityStatusChanged: on,
    onAuthContextChanged: on,
    onAuthContextCleared: on,
  };
  const calls: string[] = [];
  const stop = watchArtifactReadRecovery(
    {
      assertCurrent() {
        if (now.isReadStale) throw new Error('Stale');
      },
    },
    () => calls.push('recovered'),
    () => calls.push('lost'),
    {
      currentAccountManager: () => accounts,
      getAppModeId: () => now.mode,
      getBaseUrl: () => '',
      onApiConfigChanged: on,
    },
  );
  for (const change of changes) {
    Object.assign(now, change);
    for (const listener of listeners) listener();
  }
  stop();
  expect(calls).toEqual(expected);
  expect(listeners.size).toBe(0);
});
