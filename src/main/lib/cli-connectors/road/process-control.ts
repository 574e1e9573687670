import type { ChildProcess } from 'node:child_process';
import { getPlatformProvider } from '#main/lib/system/platform/platform-provider.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorCode } from '#shared/errors.ts';

const killDelayMs = 500;
const outputCloseMs = 1000;
const windowsTerminationMs = 3000;

export type TerminationCode = 'CLI_TERMINATION_FAILED' | 'CLI_OUTPUT_CLOSE_FAILED';

type OnFailure = (code: TerminationCode, isRunning: boolean) => void;

/** Ends a running tool together with everything that it has started. */
export interface CliProcessControl {
  stop: () => void;
  /** Call this when the process has exited. Its output may still be held open by a descendant. */
  exited: () => void;
  /** Call this when the output has closed. Resolves when no termination is under way any more. */
  closed: () => Promise<void>;
}

/** Reports output that does not close in time, at most once, and closes it. */
function createOutputDeadline(child: ChildProcess, isRunning: () => boolean, onFailure: OnFailure) {
  let timer: NodeJS.Timeout | undefined;
  return {
    arm(): void {
      timer ??= setTimeout(() => {
        if (isRunning()) onFailure('CLI_TERMINATION_FAILED', true);
        else onFailure('CLI_OUTPUT_CLOSE_FAILED', false);
        child.stdout?.destroy();
        child.stderr?.destroy();
      }, outputCloseMs).unref();
    },
    clear: () => clearTimeout(timer),
  };
}

/** Controls a child that leads its own process group. */
export function createPosixCliProcessControl(
  child: ChildProcess,
  onFailure: OnFailure,
): CliProcessControl {
  let hasExited = false;
  let hasClosed = false;
  let killTimer: NodeJS.Timeout | undefined;
  const isRunning = (): boolean =>
    !hasExited && child.exitCode === null && child.signalCode === null;
  const deadline = createOutputDeadline(child, isRunning, onFailure);
  const signalGroup = (signal: NodeJS.Signals): void => {
    if (child.pid === undefined) return;
    try {
      process.kill(-child.pid, signal);
    } catch (error) {
      if (errorCode(error) !== 'ESRCH') child.kill(signal);
    }
  };
  return {
    stop(): void {
      if (hasClosed || killTimer) return;
      signalGroup('SIGTERM');
      killTimer = setTimeout(() => {
        signalGroup('SIGKILL');
        deadline.arm();
      }, killDelayMs).unref();
    },
    exited(): void {
      hasExited = true;
      signalGroup('SIGKILL');
      if (!hasClosed) deadline.arm();
    },
    async closed(): Promise<void> {
      hasClosed = true;
      clearTimeout(killTimer);
      deadline.clear();
      signalGroup('SIGKILL');
    },
  };
}

export function createWindowsCliProcessControl(
  child: ChildProcess,
  onFailure: OnFailure,
  terminate = (pid: number, timeoutMs: number) =>
    getPlatformProvider('win32').terminateWorkspaceShell(pid, timeoutMs),
): CliProcessControl {
  let hasEnded = false;
  let hasClosed = false;
  let termination: Promise<void> | undefined;
  const isRunning = (): boolean =>
    !hasEnded && child.exitCode === null && child.signalCode === null;
  const deadline = createOutputDeadline(child, isRunning, onFailure);
  const endTree = async (pid: number): Promise<void> => {
    try {
      await withDeadline(windowsTerminationMs, () => terminate(pid, windowsTerminationMs));
    } catch {
      onFailure('CLI_TERMINATION_FAILED', isRunning());
      if (isRunning()) child.kill('SIGKILL');
    } finally {
      if (!hasClosed) deadline.arm();
    }
  };
  return {
    stop(): void {
      if (child.pid !== undefined && isRunning()) termination ??= endTree(child.pid);
    },
    exited(): void {
      hasEnded = true;
      if (!hasClosed) deadline.arm();
    },
    async closed(): Promise<void> {
      hasEnded = true;
      hasClosed = true;
      deadline.clear();
      await termination;
    },
  };
}
