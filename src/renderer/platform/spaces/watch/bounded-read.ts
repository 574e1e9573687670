import { CollaborationClientError, createGuardFailure } from './collaboration-client-error.ts';

/** Runs one reading, which fails when the signal fires or the time is up. */
export async function readBounded<Result>(
  read: (signal: AbortSignal) => Promise<Result>,
  signal: AbortSignal,
  timeoutMs: number,
): Promise<Result> {
  if (signal.aborted) throw createGuardFailure('signal_aborted');
  const limit = new AbortController();
  let stop = (): void => {};
  let timer: ReturnType<typeof setTimeout> | undefined;
  const ended = new Promise<never>((_resolve, reject) => {
    stop = () => reject(createGuardFailure('signal_aborted'));
    signal.addEventListener('abort', stop, { once: true });
    timer = setTimeout(() => reject(new CollaborationClientError('REQUEST_TIMEOUT')), timeoutMs);
  });
  const run = async (): Promise<Result> => {
    await Promise.resolve();
    if (signal.aborted) throw createGuardFailure('signal_aborted');
    return read(limit.signal);
  };
  try {
    return await Promise.race([run(), ended]);
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', stop);
    // Nobody waits for a reading that has lost the race.
    limit.abort();
  }
}
