import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CrashLogger } from './crash-logger.ts';
import type { QuitSequence } from './quit-sequence.ts';

type Process = Pick<NodeJS.Process, 'on' | 'exit' | 'pid' | 'connected' | 'stdout' | 'stderr'>;

interface SerializedError {
  name?: string;
  message: string;
  code?: string;
  stack?: string;
  cause?: SerializedError;
}

/** Logs uncaught exceptions and unhandled rejections, and keeps the process running. */
export function registerErrorHandlers(deps: {
  process: Process;
  log: CategoryLogger;
  crashLog: CrashLogger;
}): void {
  const { process, log, crashLog } = deps;
  const { pid } = process;
  process.on('uncaughtException', (error) => {
    const serializedError = serializeErrorForLog(error);
    const { message, stack } = serializedError;
    log.error('Uncaught exception', serializedError);
    crashLog.error('[UNCAUGHT-EXCEPTION]', message, { stack, pid, serializedError });
  });
  process.on('unhandledRejection', (reason, promise) => {
    const serializedReason = serializeErrorForLog(reason);
    const { message, stack } = serializedReason;
    log.error('[App] Unhandled rejection at promise', { promise, reason: serializedReason });
    crashLog.error('[UNHANDLED-REJECTION]', message, { stack, pid, serializedReason });
  });
  // The terminal may close first. Logging that error would write to the terminal and raise it again.
  process.stdout.on('error', () => {});
  process.stderr.on('error', () => {});
}

/** Follows at most `depth` causes, because a chain of causes can be circular. */
function serializeErrorForLog(error: unknown, depth = 3): SerializedError {
  if (!(error instanceof Error)) return { message: errorMessage(error) };
  const { name, message, stack } = error;
  const hasCause = error.cause !== undefined && depth > 0;
  const cause = hasCause ? serializeErrorForLog(error.cause, depth - 1) : undefined;
  return { name, message, code: errorCode(error), stack, cause };
}

/**
 * When the user logs out, the system signals this process and its parent, which passes its own signal on. What arrives
 * within this time counts as one request.
 */
const oneRequestMs = 2000;

/**
 * Quits in order on the first termination signal and exits at once on the second. A signal skips the quit
 * confirmation, because a system that shuts down does not wait for an answer.
 */
export function registerShutdownSignals(deps: {
  process: Process;
  quit: Pick<QuitSequence, 'requestAppQuit'>;
  /** Returns whether anything has been opened that needs closing. */
  isReady: () => boolean;
  /** Tells the user in the terminal what a window would have asked. */
  announce: () => Promise<void>;
  log: CategoryLogger;
}): void {
  const { process, quit, isReady, announce, log } = deps;
  let firstSignalAt: number | undefined;
  const quitInOrder = (reason: string): void => {
    if (!isReady()) process.exit(0);
    void quit.requestAppQuit(reason, { force: true });
  };
  const handleShutdownSignal = (signal: NodeJS.Signals): void => {
    if (firstSignalAt !== undefined) {
      if (performance.now() - firstSignalAt < oneRequestMs) return;
      log.warn(`Force exit (${signal} received again)`);
      process.exit(1);
    }
    log.info(`Received ${signal}, initiating graceful shutdown...`);
    if (!isReady()) process.exit(0);
    void announce()
      .catch((error: unknown) =>
        log.warn('Failed to announce what goes on', { error: errorMessage(error) }),
      )
      .then(() => quitInOrder(signal));
    firstSignalAt = performance.now();
  };
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP', 'SIGUSR2'] as const) {
    process.on(signal, handleShutdownSignal);
  }
  // The parent process (`npm start`) was killed, and the local services ended with it.
  process.on('disconnect', () => quitInOrder('parent-exited'));
  // It may have been killed before. The value is undefined for an application without such a parent.
  if (process.connected === false) quitInOrder('parent-exited');
}
