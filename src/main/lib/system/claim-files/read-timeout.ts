import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { CodedError } from '#shared/errors.ts';
import type { AssertCurrent } from './source-root.ts';

const slowReadMs = 30_000;
const stalledReadMs = 2 * slowReadMs;

const log = createCategoryLogger('IdentityClaim');

interface ReadOptions {
  path: string;
  /** The name of the system call, for whoever reads the failure. */
  syscall: string;
  signal?: AbortSignal;
}

/**
 * Gives up on a read that makes no progress for a minute, as on a network drive that is gone. A long read
 * goes on as long as it reports progress. The system call itself cannot be stopped: its late answer is
 * dropped, and whatever would follow it fails at the next report.
 */
export async function withClaimReadTimeout<Value>(
  read: (reportProgress: () => void) => Promise<Value>,
  { path, syscall, signal }: ReadOptions,
): Promise<Value> {
  const stop = new AbortController();
  const cancel = (): void => {
    const reason: unknown = signal?.reason;
    stop.abort(reason instanceof Error ? reason : new CodedError('CLAIM_INTERRUPTED'));
  };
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
  const timer = setTimeout(() => {
    result = 'timeout';
    stop.abort(timeoutError(path, syscall));
  }, stalledReadMs);
  const reportProgress = (): void => {
    if (stop.signal.aborted) throw new CodedError('CLAIM_INTERRUPTED');
    noteWait();
    timer.refresh();
  };

  try {
    const value = await untilAborted(read(reportProgress), stop.signal);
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
 * The same for several calls in a row: the check it hands out, called between them, reports progress and
 * tells whether the answer is still wanted.
 */
export async function readWhileCurrent<Value>(
  options: ReadOptions,
  assertCurrent: AssertCurrent,
  read: (assertWanted: AssertCurrent) => Promise<Value>,
): Promise<Value> {
  assertCurrent();
  try {
    return await withClaimReadTimeout((reportProgress) => {
      return read(() => {
        reportProgress();
        assertCurrent();
      });
    }, options);
  } finally {
    // A cancelled caller hears of the cancellation, not of the file error that it led to.
    assertCurrent();
  }
}

function timeoutError(path: string, syscall: string): Error {
  const isRead = syscall === 'read' || syscall === 'scandir';
  const message = isRead ? 'CLAIM_FILE_READ_TIMEOUT' : 'CLAIM_FILE_STAT_TIMEOUT';
  return Object.assign(new Error(message), { code: 'ETIMEDOUT', path, syscall });
}
