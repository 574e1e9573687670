import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { QuitSequence } from './quit-sequence.ts';

type Process = Pick<NodeJS.Process, 'on' | 'exit' | 'stdout' | 'stderr'>;

/** A fault in one corner of the application is written down and ends nothing else. */
export function registerErrorHandlers({ process, log }: { process: Process; log: CategoryLogger }) {
  process.on('uncaughtException', (error) => log.error('Uncaught exception', describe(error)));
  process.on('unhandledRejection', (reason) =>
    log.error('[App] Unhandled rejection at promise', describe(reason)),
  );
  // The terminal may close before the application. Its log goes there too, so this must not be logged.
  process.stdout.on('error', () => {});
  process.stderr.on('error', () => {});
}

function describe(error: unknown): { error: string; stack?: string } {
  return { error: errorMessage(error), stack: error instanceof Error ? error.stack : undefined };
}

/**
 * The first signal ends everything in order, the second one the process at once. Nobody is asked: whoever shuts
 * the computer down does not wait for an answer.
 */
export function registerShutdownSignals(parts: {
  process: Process;
  quit: Pick<QuitSequence, 'isQuitting' | 'requestAppQuit'>;
  /** Whether there is anything to close yet. */
  isReady: () => boolean;
  log: CategoryLogger;
}): void {
  const { process, quit, isReady, log } = parts;
  const quitInOrder = (reason: string): void => {
    if (!isReady()) process.exit(0);
    void quit.requestAppQuit(reason, { force: true });
  };
  const handleShutdownSignal = (signal: NodeJS.Signals): void => {
    if (quit.isQuitting) {
      log.warn(`Force exit (${signal} received again)`);
      process.exit(1);
    }
    log.info(`Received ${signal}, initiating graceful shutdown...`);
    quitInOrder(signal);
  };
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP', 'SIGUSR2'] as const) {
    process.on(signal, handleShutdownSignal);
  }
  // `npm start` was killed, and the local services have gone with it.
  process.on('disconnect', () => quitInOrder('starter-gone'));
}
