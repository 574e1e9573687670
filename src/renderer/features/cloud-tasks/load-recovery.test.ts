import { expect, it, onTestFinished, vi } from 'vitest';
import { CloudTaskLoadRecovery, cloudTaskReadRetryDelays } from './load-recovery.ts';

it('loads a task again after transient failures, a few times', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let isCurrent = true;
  const retry = vi.fn<() => void>();
  const recovery = new CloudTaskLoadRecovery({ isCurrent: () => isCurrent, retry });
  const lost = new Error('NETWORK_UNAVAILABLE');
  expect(recovery.schedule(new Error('NOT_FOUND'))).toBe(false);
  for (const delay of cloudTaskReadRetryDelays) {
    expect(recovery.schedule(lost)).toBe(true);
    vi.advanceTimersByTime(delay);
  }
  expect(retry).toHaveBeenCalledTimes(cloudTaskReadRetryDelays.length);
  expect(recovery.schedule(lost)).toBe(false);

  recovery.reset();
  recovery.schedule(lost);
  isCurrent = false;
  vi.runAllTimers();
  expect(retry).toHaveBeenCalledTimes(cloudTaskReadRetryDelays.length);
});
