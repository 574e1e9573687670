import { expect, it, onTestFinished, vi } from 'vitest';
import { reportWhileWaiting } from './transfer-progress.ts';

it('reports as long as the transfer lasts', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const report = vi.fn<() => void>();
  let finish = (): void => {};
  const transfer = reportWhileWaiting(report, () => new Promise<void>((end) => (finish = end)));
  vi.advanceTimersByTime(90_000);
  expect(report).toHaveBeenCalledTimes(3);
  finish();
  await transfer;
  expect(vi.getTimerCount()).toBe(0);
});
