import { spawn } from 'node:child_process';
import { constants } from 'node:os';
import { orphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  createPosixCliProcessControl,
  createWindowsCliProcessControl,
  type TerminationCode,
} from './process-control.ts';

export interface CliRunOptions {
  cwd?: string;
  /** The whole environment of the tool. Nothing is inherited. */
  env: NodeJS.ProcessEnv;
  signal?: AbortSignal;
  timeoutMs?: number;
  /** This many bytes are kept of each stream; the rest is discarded. */
  maxOutput?: number;
  /** The name under which the tool knows itself, if it is not that of its file. */
  argv0?: string;
  /** Standard input is empty without it. */
  input?: string | Uint8Array;
  /** Receives the standard output and error as they come, such as a code to scan. */
  onOutput?: (chunk: Buffer, stream: 'stdout' | 'stderr') => void;
}

export interface CliRun {
  /** As a shell reports it: 128 and the signal's number after a signal, 127 for a missing program. */
  exitCode: number;
  stdout: Buffer;
  stderr: Buffer;
  truncated: boolean;
  /** Says why the tool did not end by itself, or did not end cleanly. */
  error?: 'CLI_TIMEOUT' | 'CLI_CANCELLED' | 'CLI_START_FAILED' | TerminationCode;
}

const defaultTimeoutMs = 600_000;
const defaultMaxOutput = 8 * 1024 * 1024;

/**
 * Runs a command-line tool without a shell, and keeps its output as bytes. Never rejects. A tool that is cancelled
 * or takes too long is ended together with its children.
 */
export async function runCli(
  file: string,
  args: readonly string[],
  options: CliRunOptions,
): Promise<CliRun> {
  const { signal, timeoutMs = defaultTimeoutMs, maxOutput = defaultMaxOutput, onOutput } = options;
  const isWindows = process.platform === 'win32';
  const chunks = { stdout: [] as Buffer[], stderr: [] as Buffer[] };
  let truncated = false;
  let isStopped = false;
  let error: CliRun['error'];
  const toRun = (exitCode: number): CliRun => ({
    // Some tools end with 0 when they are asked to end, although their work is not done.
    exitCode: exitCode === 0 && isStopped ? 128 + constants.signals.SIGTERM : exitCode,
    stdout: Buffer.concat(chunks.stdout),
    stderr: Buffer.concat(chunks.stderr),
    truncated,
    ...(error && { error }),
  });
  const failToStart = (reason: unknown): CliRun => {
    error = 'CLI_START_FAILED';
    chunks.stderr.push(Buffer.from(`${errorMessage(reason)}\n`));
    return toRun(127);
  };
  if (signal?.aborted) {
    error = 'CLI_CANCELLED';
    return toRun(128 + constants.signals.SIGTERM);
  }

  let child: ReturnType<typeof startTool>;
  try {
    child = startTool(file, args, options);
  } catch (reason) {
    return failToStart(reason);
  }
  let end!: (run: CliRun) => void;
  const ended = new Promise<CliRun>((resolve) => (end = resolve));
  child.once('error', (reason) => end(failToStart(reason)));
  const { pid } = child;
  if (pid !== undefined) orphanWatchdog.add(pid);
  // A child that could not start may have no streams.
  for (const name of ['stdout', 'stderr'] as const) {
    let left = maxOutput;
    child[name]?.on('data', (chunk: Buffer) => {
      if (chunk.length > left) truncated = true;
      if (left > 0) chunks[name].push(chunk.subarray(0, left));
      left -= Math.min(left, chunk.length);
      onOutput?.(chunk, name);
    });
  }
  // A tool that ignores its input closes the pipe early.
  child.stdin?.on('error', () => {}).end(options.input);

  const createControl = isWindows ? createWindowsCliProcessControl : createPosixCliProcessControl;
  const control = createControl(child, (code, isRunning) => {
    error ??= code;
    // No event follows for a process that cannot be killed.
    if (isRunning) end(toRun(128 + constants.signals.SIGKILL));
  });
  const stop = (reason: 'CLI_TIMEOUT' | 'CLI_CANCELLED'): void => {
    error ??= reason;
    isStopped = true;
    control.stop();
  };
  const onAbort = (): void => stop('CLI_CANCELLED');
  signal?.addEventListener('abort', onAbort, { once: true });
  const timer = setTimeout(() => stop('CLI_TIMEOUT'), timeoutMs);
  child.once('exit', control.exited);
  child.once('close', (exitCode, signalName) => {
    end(toRun(exitCode ?? 128 + constants.signals[signalName ?? 'SIGKILL']));
  });
  try {
    return await ended;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', onAbort);
    await control.closed();
    if (pid !== undefined) orphanWatchdog.drop(pid);
  }
}

function startTool(file: string, args: readonly string[], options: CliRunOptions) {
  return spawn(file, args, {
    argv0: options.argv0,
    cwd: options.cwd,
    env: { ...options.env, ...orphanWatchdog.prepare() },
    windowsHide: true,
    // A process group of its own lets the control end the tool's children too.
    detached: process.platform !== 'win32',
    // A script whose input is one of Node's pipes would run the user's ".bashrc" first.
    stdio: [options.input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
  });
}
