import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { PerformanceMessage } from './run-indicators.ts';

interface PerformanceSink {
  post: (message: PerformanceMessage) => void;
}

let current: PerformanceSink | undefined;
const started = new Emitter();

/** Returns what collects performance figures, or undefined while nobody does. */
export const getDesktopPerformanceWorker = (): PerformanceSink | undefined => current;

export const onDesktopPerformanceWorkerStarted = started.on;

/** Lets pages report how fast they react, until disposed. */
export function provideDesktopPerformanceWorker(worker: PerformanceSink): Dispose {
  current = worker;
  started.emit();
  return () => {
    if (current === worker) current = undefined;
  };
}
