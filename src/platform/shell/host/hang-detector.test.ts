import { expect, it, onTestFinished, vi } from 'vitest';
import { HangDetector } from './hang-detector.ts';

it('ends a page that never answers, unless somebody looks into it', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const evaluate = vi.fn<(script: string) => Promise<unknown>>(async () => 0);
  const crash = vi.fn<() => void>();
  const pulse = new HangDetector();
  const check = (isInspected = false): Promise<void> =>
    pulse.check({ evaluate, isInspected: async () => isInspected, crash });
  await check();
  await vi.advanceTimersByTimeAsync(10_000);

  evaluate.mockReturnValue(new Promise(() => {}));
  const answers = [check(true), check(true)];
  await vi.advanceTimersByTimeAsync(60_000);
  await Promise.all(answers);
  expect([evaluate.mock.calls.length, crash.mock.calls.length]).toEqual([2, 0]);

  const last = check();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(crash).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(20_000);
  await last;
  expect(crash).toHaveBeenCalledOnce();
});
