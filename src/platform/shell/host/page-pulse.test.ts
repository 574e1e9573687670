import { expect, it, onTestFinished, vi } from 'vitest';
import { PagePulse } from './page-pulse.ts';

it('ends a page that never answers, unless somebody looks into it', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const evaluate = vi.fn<(script: string) => Promise<unknown>>(async () => 0);
  const crash = vi.fn<() => void>();
  const pulse = new PagePulse();
  const feel = (isInspected = false): Promise<void> =>
    pulse.feel({ evaluate, isInspected: async () => isInspected, crash });
  await feel();
  await vi.advanceTimersByTimeAsync(10_000);

  evaluate.mockReturnValue(new Promise(() => {}));
  const answers = [feel(true), feel(true)];
  await vi.advanceTimersByTimeAsync(60_000);
  await Promise.all(answers);
  expect([evaluate.mock.calls.length, crash.mock.calls.length]).toEqual([2, 0]);

  const last = feel();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(crash).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(20_000);
  await last;
  expect(crash).toHaveBeenCalledOnce();
});
