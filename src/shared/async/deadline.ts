import { linkedAbort, longestTimerMs, untilAborted } from './abort.ts';

export { longestTimerMs };

export class DeadlineError extends Error {
  override readonly name = 'DeadlineError';
  readonly code = 'DEADLINE_EXCEEDED';
}

/**
 * Runs `work` with a time limit. When the limit passes, its signal fires and the caller gets a `DeadlineError`,
 * even if the work ignores the signal.
 */
export async function withDeadline<Value>(
  milliseconds: number,
  work: (signal: AbortSignal) => Promise<Value>,
  options: { signal?: AbortSignal; what?: string } = {},
): Promise<Value> {
  const { signal, abort } = linkedAbort(options.signal);
  const timer = setTimeout(
    () => {
      abort(
        new DeadlineError(`${options.what ?? 'Operation'} took longer than ${milliseconds} ms`),
      );
    },
    Math.min(milliseconds, longestTimerMs),
  );
  try {
    return await untilAborted(work(signal), signal);
  } finally {
    clearTimeout(timer);
  }
}

/** Waits for `work` until the time is up. The work goes on afterwards. */
export async function waitAtMost(milliseconds: number, work: Promise<unknown>): Promise<void> {
  if (milliseconds <= 0) return;
  try {
    await withDeadline(milliseconds, () => work);
  } catch (error) {
    if (!(error instanceof DeadlineError)) throw error;
  }
}
