import { expect, it, onTestFinished, vi } from 'vitest';
import { reportDesktopPerformance } from './performance-reports.ts';

it('measures nothing until somebody collects it, and then reports the slowest interaction', () => {
  vi.useFakeTimers();
  let observe: ((durations: number[]) => void) | undefined;
  vi.stubGlobal(
    'PerformanceObserver',
    class {
      constructor(callback: (list: { getEntries: () => { duration: number }[] }) => void) {
        observe = (durations) =>
          callback({ getEntries: () => durations.map((duration) => ({ duration })) });
      }
      observe(): void {}
      disconnect(): void {}
    },
  );
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
  const reports: unknown[] = [];
  let collect = (): void => {};
  const stop = reportDesktopPerformance({
    onDesktopPerformanceContext(listener) {
      collect = listener;
      return () => {};
    },
    getDesktopPerformanceContext: () => 3,
    reportDesktopPerformance: (report) => void reports.push(report),
  });
  expect(observe).toBeUndefined();
  collect();
  collect();
  observe?.([20, 300]);
  observe?.([40]);
  vi.advanceTimersByTime(1000);
  expect(reports).toEqual([
    { kind: 'ready', generation: 3 },
    { kind: 'interaction', generation: 3, durationMs: 300 },
  ]);
  stop();
  vi.advanceTimersByTime(60_000);
  expect(reports).toHaveLength(2);
});
