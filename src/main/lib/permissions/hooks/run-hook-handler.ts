import { linkedAbort, untilAborted } from '#shared/async/abort.ts';

/** Gives a hook until the signal fires, and no longer than the time, if there is one. */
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
