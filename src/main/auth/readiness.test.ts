import { expect, it } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import { type BusinessIdentityReadiness, waitForBusinessIdentityReadiness } from './readiness.ts';

it('waits while an identity recovers, and fails if it is replaced', async () => {
  const changed = new Emitter();
  let readiness: BusinessIdentityReadiness = { boundaryKey: 'ann', state: 'recovering' };
  const become = (next: Partial<BusinessIdentityReadiness>): void => {
    readiness = { ...readiness, ...next };
    changed.emit();
  };
  const wait = (timeoutMs: number, signal?: AbortSignal) =>
    waitForBusinessIdentityReadiness(() => readiness, changed.on, 'ann', { timeoutMs, signal });
  expect(await wait(0)).toMatchObject({ state: 'recovering' });
  expect(await wait(5)).toMatchObject({ state: 'recovering' });
  await expect(wait(5000, AbortSignal.timeout(5))).rejects.toThrow('timeout');
  const [first, second] = [wait(5000), wait(5000)];
  become({});
  become({ state: 'ready' });
  expect(await Promise.all([first, second])).toEqual([readiness, readiness]);
  become({ state: 'recovering' });
  const stale = wait(5000);
  become({ boundaryKey: 'bob' });
  await expect(stale).rejects.toThrow('IDENTITY_SCOPE_STALE');
});
