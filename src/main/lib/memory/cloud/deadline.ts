import { untilAborted } from '#shared/async/abort.ts';
import { CloudMemoryIdentityPendingError } from '../cloud-memory-access.ts';

/** Runs `work` with a signal that fires when the caller's does or when the time is up. */
export async function withCloudMemoryDeadline<Result>(
  signal: AbortSignal | undefined,
  ms: number,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const own = new AbortController();
  const follow = (): void => own.abort(signal?.reason);
  if (signal?.aborted) follow();
  else signal?.addEventListener('abort', follow, { once: true });
  const timer = setTimeout(() => {
    own.abort(new DOMException('Cloud memory deadline exceeded', 'TimeoutError'));
  }, ms).unref();
  try {
    return await work(own.signal);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', follow);
  }
}

/** Runs `check`, and runs it once more after the identity has been confirmed if it was pending. */
export async function waitForCloudMemoryIdentity(
  check: () => void,
  signal?: AbortSignal,
): Promise<void> {
  try {
    check();
  } catch (error) {
    if (!(error instanceof CloudMemoryIdentityPendingError) || !error.waitForCalibration) {
      throw error;
    }
    error.assertIdentity();
    signal?.throwIfAborted();
    await untilAborted(error.waitForCalibration(), signal);
    signal?.throwIfAborted();
    error.assertIdentity();
    check();
  }
  signal?.throwIfAborted();
}
