import { expect, test } from 'vitest';
import { composeExecutionLeaseFactory } from './compose-execution-lease.ts';

function createLease(controller = new AbortController()) {
  let releases = 0;
  return {
    signal: controller.signal,
    assertActive: () => controller.signal.throwIfAborted(),
    release: () => void (releases += 1),
    abort: () => controller.abort(new Error('ended')),
    countReleases: () => releases,
  };
}

test('a joined lease ends with either lease or the guard, and releases the inner one once', () => {
  const outer = createLease();
  const inner = createLease();
  let isOpen = true;
  const guard = (): void => {
    if (!isOpen) throw new Error('closed');
  };
  expect(composeExecutionLeaseFactory(undefined, undefined)).toBeUndefined();
  const open = composeExecutionLeaseFactory(outer, () => inner, guard)!;
  const lease = open();
  lease.assertActive();
  isOpen = false;
  expect(() => lease.assertActive()).toThrow('closed');
  isOpen = true;
  outer.abort();
  expect(lease.signal.aborted).toBe(true);
  expect(() => lease.assertActive()).toThrow('ended');
  void lease.release();
  void lease.release();
  expect([inner.countReleases(), outer.countReleases()]).toEqual([1, 0]);
});

test('an inner lease is released if the turn may no longer begin', () => {
  const inner = createLease();
  let checks = 0;
  const open = composeExecutionLeaseFactory(
    undefined,
    () => inner,
    () => {
      if ((checks += 1) === 2) throw new Error('stale');
    },
  )!;
  expect(open).toThrow('stale');
  expect(inner.countReleases()).toBe(1);
});
