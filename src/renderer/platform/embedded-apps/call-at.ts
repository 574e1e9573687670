import type { Dispose } from '#shared/async/disposable.ts';

/** Browsers fire a timer with a longer delay at once. */
const maxDelayMs = 2 ** 31 - 1;

/** Calls `onDue` when `performance.now()` has reached `deadline`, never earlier. Returns a function that cancels it. */
export function callAt(deadline: number, onDue: () => void): Dispose {
  let timer: ReturnType<typeof setTimeout>;
  const arm = (): void => {
    const delay = Math.min(Math.max(1, Math.ceil(deadline - performance.now())), maxDelayMs);
    timer = setTimeout(() => {
      // Timers may fire slightly before the clock says so.
      if (performance.now() >= deadline) onDue();
      else arm();
    }, delay);
  };
  arm();
  return () => clearTimeout(timer);
}
