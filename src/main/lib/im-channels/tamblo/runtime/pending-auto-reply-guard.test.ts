import { expect, it } from 'vitest';
import { PendingAutoReplyGuard } from './pending-auto-reply-guard.ts';

it('lets messages wait for the current automatic reply of their conversation', async () => {
  const guard = new PendingAutoReplyGuard();
  expect(await guard.waitForCurrent('chat')).toBe(true);

  const first = guard.begin('chat');
  const afterFirst = guard.waitForCurrent('chat');
  const second = guard.begin('chat');
  expect([guard.isCurrent('chat', first), guard.isCurrent('chat', second)]).toEqual([false, true]);
  expect(await guard.waitForCurrent('chat', -5)).toBe(false);

  guard.complete('chat', first);
  expect(await afterFirst).toBe(true);
  expect(guard.isCurrent('chat', second)).toBe(true);

  const afterSecond = guard.waitForCurrent('chat', 60_000);
  guard.clear();
  expect(await afterSecond).toBe(true);
  expect(guard.isCurrent('chat', second)).toBe(false);
});
