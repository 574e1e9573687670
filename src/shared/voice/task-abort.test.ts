import { expect, test } from 'vitest';
import { TaskAbortController } from './task-abort.ts';

test('tells everybody once, and never within the call that aborts', async () => {
  const told: string[] = [];
  const { signal, abort } = createController();
  signal.onAbort(() => told.push('first'));
  signal.onAbort(() => {
    throw new Error('The listener fails');
  });
  signal.onAbort(() => Promise.reject(new Error('The listener fails later')));
  const withdraw = signal.onAbort(() => told.push('withdrawn'));
  abort();
  abort();
  signal.onAbort(() => told.push('late'));
  withdraw();
  expect([signal.aborted, ...told]).toEqual([true]);
  await Promise.resolve();
  expect(told).toEqual(['first', 'late']);
});

function createController() {
  const controller = new TaskAbortController();
  return { signal: controller.signal, abort: () => controller.abort() };
}
