import { afterEach, expect, it, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { SleepWatch } from './sleep-watch.ts';

const { platform } = process;

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  Object.defineProperty(process, 'platform', { value: platform });
});

it.each([
  { system: 'linux', countsSleep: false },
  // On macOS, Node reads a clock that also counts the time asleep.
  { system: 'darwin', countsSleep: true },
])('notices on $system that the computer has slept', ({ system, countsSleep }) => {
  Object.defineProperty(process, 'platform', { value: system });
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  let wall = 1_000_000;
  let monotonic = 0;
  vi.spyOn(Date, 'now').mockImplementation(() => wall);
  vi.spyOn(performance, 'now').mockImplementation(() => monotonic);
  const resumed = vi.fn<(sleep: { asleepSince: number }) => void>();
  new SleepWatch({ log: silentLogger }).onResumed(resumed);

  const pass = (asleepMs: number): void => {
    wall += 5000 + asleepMs;
    monotonic += 5000 + (countsSleep ? asleepMs : 0);
    vi.advanceTimersByTime(5000);
  };
  pass(0);
  expect(resumed).not.toHaveBeenCalled();
  const closedAt = wall;
  // Timers stand still while the lid is closed.
  pass(3_600_000);
  expect(resumed.mock.calls).toEqual([[{ asleepSince: closedAt }]]);
  pass(0);
  expect(resumed).toHaveBeenCalledOnce();
});
