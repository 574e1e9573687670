import type { RunProgram } from '#main/lib/system/run-program.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { JxaExecutionError, PermissionDeniedError } from './errors.ts';

interface Deps {
  runProgram: RunProgram;
  log: CategoryLogger;
}

interface JxaOptions {
  timeoutMs?: number;
  /** The name of the controlled application, for errors and logs. */
  appName?: string;
}

/** Runs a script in JavaScript for Automation and returns its output, without the white space around it. */
export type ExecuteJxa = (script: string, options?: JxaOptions) => Promise<string>;

const DEFAULT_TIMEOUT_MS = 30_000;
const maxOutput = 10 * 1024 * 1024;
/** The errors of Apple events for a missing permission, and for a user who has declined it. */
const denials = /\(-174[34]\)|errAEEventNotPermitted|not authori[sz]ed to send Apple events/i;

/** Throws a `PermissionDeniedError` or, for every other failure, a `JxaExecutionError`. */
export function createJxaRunner({ runProgram, log }: Deps): ExecuteJxa {
  return async (script, { timeoutMs = DEFAULT_TIMEOUT_MS, appName = 'macOS application' } = {}) => {
    const args = ['-l', 'JavaScript', '-e', script];
    const result = await runProgram('osascript', args, { timeout: timeoutMs, maxOutput });
    const { exitCode, timedOut, truncated } = result;
    const stderr = result.stderr.trim();
    if (exitCode === 0 && !timedOut && !truncated) return result.stdout.trim();
    if (isPermissionDenied(stderr)) {
      log.warn('Permission denied for application', { appName, stderr });
      throw new PermissionDeniedError(appName);
    }
    if (timedOut) {
      log.error('JXA script timed out', { appName, timeoutMs });
      throw new JxaExecutionError(`Script timed out after ${timeoutMs}ms`);
    }
    const message = truncated ? 'Script output exceeds 10 MiB' : stderr;
    log.error('JXA script execution failed', { appName, message, exitCode });
    throw new JxaExecutionError(message || `osascript exited with code ${exitCode}`);
  };
}

function isPermissionDenied(message: string): boolean {
  return denials.test(message);
}
