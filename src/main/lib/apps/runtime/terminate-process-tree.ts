import {
  isProcessTreeAlive,
  waitForProcessTreeExit,
} from '#main/lib/agent-engines/processes/terminate-process-tree.ts';
import { type RunResult, runProgram } from '#main/lib/system/run-program.ts';
import { killProcessTree, taskkillArguments } from '#platform/system/process-tree.ts';
import { errorCode } from '#shared/errors.ts';

const maxErrorTextLength = 2048;
/** The exit code of taskkill for a process that does not exist. */
const processNotFound = 128;

export interface TreeDiagnostic {
  readonly stage: 'tree-command';
  readonly pid: number;
  readonly force: boolean;
  readonly command: string;
  readonly confirmed: boolean;
  readonly durationMs: number;
  readonly exitCode?: number | null;
  readonly timedOut?: boolean;
  readonly stderrBytes?: number;
  readonly stderrTruncated?: boolean;
  readonly stderrSummary?: string;
  readonly errorCode?: string;
}

interface TerminateOptions {
  readonly platform?: NodeJS.Platform;
  readonly gracefulTimeoutMs?: number;
  readonly confirmationTimeoutMs?: number;
  readonly force?: boolean;
  /** Only for Windows. */
  readonly commandRunner?: typeof runProgram;
  readonly onDiagnostic?: (diagnostic: TreeDiagnostic) => void;
}

/** Ends a process with its descendants and says whether they are surely gone. Elsewhere than on Windows, `pid` is a process group. */
export async function terminateProcessTree(
  pid: number,
  options: TerminateOptions = {},
): Promise<boolean> {
  const {
    platform = process.platform,
    gracefulTimeoutMs = 1000,
    confirmationTimeoutMs = 2000,
    force = false,
  } = options;
  if (!Number.isSafeInteger(pid) || pid <= 0) return false;
  if (platform === 'win32') {
    if (
      !force &&
      (await runProcessTreeCommand(pid, false, Math.max(1, gracefulTimeoutMs), options))
    )
      return true;
    return runProcessTreeCommand(pid, true, confirmationTimeoutMs, options);
  }
  const unix = { isWindows: false };
  if (!isProcessTreeAlive(pid, unix)) return true;
  if (!force) {
    killProcessTree(pid, 'SIGTERM');
    if (await waitForProcessTreeExit(pid, unix, gracefulTimeoutMs)) return true;
  }
  killProcessTree(pid);
  return waitForProcessTreeExit(pid, unix, confirmationTimeoutMs);
}

async function runProcessTreeCommand(
  pid: number,
  force: boolean,
  timeoutMs: number,
  { commandRunner = runProgram, onDiagnostic }: TerminateOptions,
): Promise<boolean> {
  const args = taskkillArguments(pid).filter((argument) => force || argument !== '/F');
  const start = performance.now();
  let confirmed = false;
  let outcome: Partial<TreeDiagnostic>;
  try {
    const result = await commandRunner('taskkill', args, { timeout: timeoutMs });
    confirmed = result.exitCode === 0 || result.exitCode === processNotFound;
    outcome = describeResult(result);
  } catch (error) {
    outcome = { errorCode: errorCode(error) };
  }
  const durationMs = Math.round(performance.now() - start);
  const facts = { stage: 'tree-command', pid, force, command: 'taskkill' } as const;
  try {
    onDiagnostic?.({ ...facts, confirmed, durationMs, ...outcome });
  } catch {
    // Whoever listens must not decide whether processes end.
  }
  return confirmed;
}

function describeResult({ exitCode, timedOut, stderr }: RunResult): Partial<TreeDiagnostic> {
  const stderrBytes = Buffer.byteLength(stderr);
  return {
    exitCode,
    timedOut,
    stderrBytes,
    stderrTruncated: stderrBytes > maxErrorTextLength,
    stderrSummary: stderr.slice(0, maxErrorTextLength),
  };
}
