import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { killProcessTree, taskkillArguments } from '#platform/system/process-tree.ts';
import { runProgram } from '../run-program.ts';
import { getCrashLogger } from './crash-logger.ts';

const taskkillTimeoutMs = 5000;
/** The exit code of taskkill for a process that does not exist. */
const processNotFound = 128;

type WindowsDeps = Parameters<typeof forceKillWindows>[2];

/** Ends a process and its descendants. Resolves to false if that failed, so that nobody waits for its exit. */
export async function forceKillProcessTree(
  pid: number | undefined,
  reason: string,
  { platform = process.platform, ...deps }: WindowsDeps & { platform?: string } = {},
): Promise<boolean> {
  if (pid !== undefined && platform === 'win32') return forceKillWindows(pid, reason, deps);
  killProcessTree(pid);
  return true;
}

/** Ends a process and its descendants on Windows. Resolves to whether the process is gone. */
async function forceKillWindows(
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
