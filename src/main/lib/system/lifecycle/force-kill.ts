import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { taskkillArguments } from '#platform/system/process-tree.ts';
import { runProgram } from '../run-program.ts';
import { getCrashLogger } from './crash-logger.ts';

const taskkillTimeoutMs = 5000;
/** The exit code of taskkill for a process that does not exist. */
const processNotFound = 128;

/** Ends a process and its descendants on Windows. Resolves to whether the process is gone. */
export async function forceKillWindows(
  pid: number,
  reason: string,
  { run = runProgram, log = createCategoryLogger('Quit'), crashLog = getCrashLogger() } = {},
): Promise<boolean> {
  const result = await run('taskkill', taskkillArguments(pid), { timeout: taskkillTimeoutMs });
  if (result.exitCode === 0) {
    crashLog.info('[CLI-SUBPROCESS]', 'Child process terminated by taskkill', { reason, pid });
    return true;
  }
  // The exit code decides: the message is localised and repeats the process id, which may contain "128".
  if (result.exitCode === processNotFound) return true;
  log.warn('taskkill failed', { reason, pid, error: result.timedOut ? 'timeout' : result.stderr });
  crashLog.warn('[CLI-SUBPROCESS]', 'taskkill failed', { reason, pid });
  return false;
}
