import { longestTimerMs } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';

/** Calls `onDue` when `performance.now()` has reached `deadline`, never earlier. Returns a function that cancels it. */
export function callAt(deadline: number, onDue: () => void): Dispose {
  let timer: ReturnType<typeof setTimeout>;
  const arm = (): void => {
    const delay = Math.min(Math.max(1, Math.ceil(deadline - performance.now())), longestTimerMs);
    timer = setTimeout(() => {
      // Timers may fire slightly before the clock says so.
      if (performance.now() >= deadline) onDue();
      else arm();
    }, delay);
  };
  arm();
  return () => clearTimeout(timer);
}
