import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { CodedError } from '#shared/errors.ts';
import type { AssertCurrent } from './source-root.ts';

const slowReadMs = 30_000;
const stalledReadMs = 2 * slowReadMs;

const log = createCategoryLogger('IdentityClaim');

interface ReadOptions {
  path: string;
  /** The name of the system call, which the time-out error reports. */
  syscall: string;
}

/**
 * Fails a read that makes no progress for a minute, for example on a disconnected network drive. A read that
 * reports progress may take any time. The system call cannot be aborted: its late result is discarded, and its
 * next progress report throws.
 */
export async function withClaimReadTimeout<Value>(
  read: Promise<Value> | ((reportProgress: () => void) => Promise<Value>),
  path: string,
  syscall: string,
  signal?: AbortSignal,
  waitPolicy: 'bounded' | 'until-cancelled' = 'bounded',
): Promise<Value> {
  const stop = new AbortController();
  const cancel = (): void => {
    const reason: unknown = signal?.reason;
    stop.abort(reason instanceof Error ? reason : new CodedError('CLAIM_INTERRUPTED'));
  };
  // If the signal is already aborted, nothing else would handle a late failure of a read in progress.
  if (typeof read !== 'function') read.catch(() => {});
  if (signal?.aborted) cancel();
  stop.signal.throwIfAborted();
  signal?.addEventListener('abort', cancel, { once: true });

  let result = 'failed';
  let longestWait = 0;
  let lastProgress = performance.now();
  const noteWait = (): void => {
    const now = performance.now();
    longestWait = Math.max(longestWait, now - lastProgress);
    lastProgress = now;
  };
  const timeOut = (): void => {
    result = 'timeout';
    stop.abort(timeoutError(path, syscall));
  };
  const timer = waitPolicy === 'bounded' ? setTimeout(timeOut, stalledReadMs) : undefined;
  const reportProgress = (): void => {
    if (stop.signal.aborted) throw new CodedError('CLAIM_INTERRUPTED');
    noteWait();
    timer?.refresh();
  };

  try {
    const pending = typeof read === 'function' ? read(reportProgress) : read;
    const value = await untilAborted(pending, stop.signal);
    result = 'completed';
    return value;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
    if (signal?.aborted && result === 'failed') result = 'cancelled';
    stop.abort();
    noteWait();
    const durationMs = Math.round(longestWait);
    if (durationMs >= slowReadMs) log.info('Slow migration read', { syscall, durationMs, result });
  }
}

/**
 * Runs a sequence of file calls under the time-out. `read` calls the given check between them, which reports
 * progress and throws if the result is no longer wanted.
 */
export async function readWhileCurrent<Value>(
  { path, syscall }: ReadOptions,
  assertCurrent: AssertCurrent,
  read: (assertWanted: AssertCurrent) => Promise<Value>,
): Promise<Value> {
  assertCurrent();
  try {
    const readWithChecks = (reportProgress: () => void): Promise<Value> =>
      read(() => {
        reportProgress();
        assertCurrent();
      });
    return await withClaimReadTimeout(readWithChecks, path, syscall);
  } finally {
    // A cancellation takes precedence over the file error that it caused.
    assertCurrent();
  }
}

function timeoutError(path: string, syscall: string): Error {
  const isRead = syscall === 'read' || syscall === 'scandir';
  const message = isRead ? 'CLAIM_FILE_READ_TIMEOUT' : 'CLAIM_FILE_STAT_TIMEOUT';
  return Object.assign(new Error(message), { code: 'ETIMEDOUT', path, syscall });
}
