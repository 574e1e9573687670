import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface RunProgress {
  progress: number;
  message: string;
}

/** The state of an automation that its progress depends on. */
export interface BrowserRun {
  runId: string;
  /** Missing if the caller has not asked for progress. */
  reportProgress: ((progress: RunProgress) => Promise<void> | void) | undefined;
  progressSequence: number;
  screenshotCount: number;
  /** Settles when the last message so far has been delivered. */
  progressQueue: Promise<unknown>;
}

/** Delivers the messages of a run one after another. Rejects if this one could not be delivered. */
export function enqueueBrowserProgress(
  run: BrowserRun,
  message: string,
  log: CategoryLogger,
): Promise<void> {
  const delivery = run.progressQueue.then(() => deliver(run, message, log));
  run.progressQueue = delivery.catch(() => {
    // The next message is delivered all the same.
  });
  return delivery;
}

async function deliver(run: BrowserRun, message: string, log: CategoryLogger): Promise<void> {
  const { runId, reportProgress, screenshotCount } = run;
  const fields = { runId, screenshotCount, messageLength: message.length };
  if (!reportProgress) {
    const reason = 'caller did not provide progressToken';
    log.warn(`Browser agent progress unavailable because ${reason}`, fields);
    return;
  }
  if (message === '') return;
  run.progressSequence += 1;
  const progress = run.progressSequence;
  try {
    await reportProgress({ progress, message });
    log.info('Browser agent progress forwarded', { ...fields, progress });
  } catch (error) {
    const data = { ...fields, progress, error: errorMessage(error) };
    log.warn('Browser agent progress forwarding failed', data);
    throw error;
  }
}
