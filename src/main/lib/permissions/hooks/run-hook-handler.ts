import { linkedAbort, untilAborted } from '#shared/async/abort.ts';

/** Runs a hook handler until it finishes, `signal` aborts or the time-out passes. 0 means no time-out. */
export async function runHookHandler<Result>(
  handler: (signal: AbortSignal) => Promise<Result>,
  signal: AbortSignal,
  timeoutMs = 0,
): Promise<Result> {
  const { signal: bounded, abort } = linkedAbort(signal);
  const timer =
    timeoutMs > 0
      ? setTimeout(() => abort(new Error('Hook execution timed out')), timeoutMs)
      : undefined;
  try {
    bounded.throwIfAborted();
    return await untilAborted(handler(bounded), bounded);
  } catch (error) {
    if (error instanceof Error) throw error;
    throw new Error('Hook execution aborted', { cause: error });
  } finally {
    clearTimeout(timer);
  }
}
