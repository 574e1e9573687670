import { setTimeout as sleep } from 'node:timers/promises';
import { runProgram } from '#main/lib/system/run-program.ts';
import { killProcessTree } from '#platform/system/process-tree.ts';
import { errorCode } from '#shared/errors.ts';
import {
  ENGINE_DIAGNOSTICS,
  type EngineDiagnosticSink,
  guardDiagnostics,
} from './engine-diagnostics.ts';

const GRACEFUL_EXIT_TIMEOUT_MS = 2000;
const FORCED_EXIT_TIMEOUT_MS = 3000;
const exitPollIntervalMs = 20;

export interface EnginePlatform {
  isWindows: boolean;
}

interface TerminationRequest {
  pid: number;
  platform: EnginePlatform;
  /** Resolves true if the process has exited within the time. The default polls the system. */
  waitForExit?: (timeoutMs: number) => Promise<boolean>;
  signalProcessTree?: (forced: boolean) => void;
  onDiagnostic?: EngineDiagnosticSink;
}

/** Asks a process and its descendants to end, then kills them. Returns false if they survive both. */
export async function terminateEngineProcessTree(request: TerminationRequest): Promise<boolean> {
  const {
    pid,
    platform,
    waitForExit = (timeoutMs) => waitForProcessTreeExit(pid, platform, timeoutMs),
    signalProcessTree = (forced) => signalTree(pid, platform, forced),
  } = request;
  for (const forced of [false, true]) {
    const timeoutMs = forced ? FORCED_EXIT_TIMEOUT_MS : GRACEFUL_EXIT_TIMEOUT_MS;
    const startedAt = Date.now();
    signalProcessTree(forced);
    const hasExited = await waitForExit(timeoutMs);
    guardDiagnostics(request.onDiagnostic)(ENGINE_DIAGNOSTICS.cleanup, {
      pid,
      attempt: forced ? 'forced' : 'graceful',
      result: hasExited ? 'succeeded' : 'timed-out',
      elapsedMs: Date.now() - startedAt,
      timeoutMs,
      verificationScope: platform.isWindows ? 'root-process' : 'process-group',
    });
    if (hasExited) return true;
  }
  return false;
}

export function isProcessAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return errorCode(error) === 'EPERM';
  }
}

/** Looks at the process group, or on Windows, which has none, at the root process. */
export function isProcessTreeAlive(pid: number, { isWindows }: EnginePlatform): boolean {
  return isProcessAlive(isWindows ? pid : -pid);
}

function signalTree(pid: number, { isWindows }: EnginePlatform, forced: boolean): void {
  if (isWindows && !forced) void runProgram('taskkill', ['/pid', String(pid), '/T']);
  else killProcessTree(pid, forced ? 'SIGKILL' : 'SIGTERM');
}

/** Returns false if the processes are still there after the time. */
export async function waitForProcessTreeExit(
  pid: number,
  platform: EnginePlatform,
  timeoutMs: number,
): Promise<boolean> {
  const deadline = performance.now() + timeoutMs;
  while (isProcessTreeAlive(pid, platform)) {
    if (performance.now() >= deadline) return !platform.isWindows && holdsOnlyZombies(pid);
    await sleep(exitPollIntervalMs);
  }
  return true;
}

/** In a container without an init process, orphans that have exited stay in their group for good. */
async function holdsOnlyZombies(group: number): Promise<boolean> {
  const { exitCode, stdout } = await runProgram('ps', ['-A', '-o', 'pgid=', '-o', 'stat=']);
  return exitCode === 0 && !new RegExp(String.raw`^\s*${group}\s+[^Z\s]`, 'm').test(stdout);
}
