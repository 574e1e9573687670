/** A timer that is set to more than this fires at once. */
export const longestTimerMs = 2 ** 31 - 1;

/** Resolves after the given time, or rejects with the abort reason as soon as the signal fires. */
export function delay(milliseconds: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) {
      reject(signal.reason);
      return;
    }
    const stop = (): void => {
      clearTimeout(timer);
      reject(signal?.reason);
    };
    const end = (): void => {
      signal?.removeEventListener('abort', stop);
      resolve();
    };
    // Servers may ask for any delay before the next request.
    const timer = setTimeout(end, Math.min(milliseconds, longestTimerMs));
    signal?.addEventListener('abort', stop, { once: true });
  });
}

/**
 * Returns the result of `work`, or rejects with the abort reason as soon as the signal fires. The work is not
 * cancelled.
 */
export async function untilAborted<Value>(
  work: Promise<Value>,
  signal: AbortSignal | undefined,
): Promise<Value> {
  if (!signal) return work;
  let stop = (): void => {};
  const aborted = new Promise<never>((_resolve, reject) => {
    stop = () => reject(signal.reason);
    if (signal.aborted) stop();
    else signal.addEventListener('abort', stop, { once: true });
  });
  try {
    return await Promise.race([work, aborted]);
  } finally {
    signal.removeEventListener('abort', stop);
  }
}

/** Returns a signal that fires when any outer signal does. Its `abort` does not affect the outer signals. */
export function linkedAbort(...outer: (AbortSignal | undefined)[]): {
  signal: AbortSignal;
  abort: (reason?: unknown) => void;
} {
  const own = new AbortController();
  const given = outer.filter((signal) => signal !== undefined);
  return {
    signal: AbortSignal.any([own.signal, ...given]),
    abort: (reason) => own.abort(reason),
  };
}
