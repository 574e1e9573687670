import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { killProcessTree } from '#platform/system/process-tree.ts';
import { longestTimerMs } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';

export interface RunOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  input?: string | Uint8Array;
  signal?: AbortSignal;
  /** The program and its children are killed after this many milliseconds. */
  timeout?: number;
  /** This many bytes are kept of each stream; the rest is discarded. */
  maxOutput?: number;
}

export interface RunResult {
  /** The exit code is null if a signal ended the program or it could not be started. */
  exitCode: number | null;
  signal?: NodeJS.Signals;
  stdout: string;
  stderr: string;
  timedOut: boolean;
  truncated: boolean;
}

export type RunProgram = (file: string, args: string[], options?: RunOptions) => Promise<RunResult>;

const defaultTimeout = 30_000;
const defaultMaxOutput = 1024 * 1024;
/** A descendant that the kill does not reach may hold the output open for as long as it runs. */
const killedOutputMs = 2000;

/**
 * Has this process and its children find programs only in the folders of `PATH`. Windows looks first into the folder in
 * which a program is to work, and a project from a stranger can bring its own "git.exe".
 */
export function findProgramsOnlyInPath(): void {
  if (process.platform === 'win32') process.env.NoDefaultCurrentDirectoryInExePath = '1';
}

/**
 * Runs a program to completion without a shell, so arguments are never interpreted. A failing or missing program
 * is reported in the result; only an abort rejects.
 */
export const runProgram: RunProgram = (file, args, options = {}) => {
  const { signal, maxOutput = defaultMaxOutput } = options;
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    let child: ChildProcessWithoutNullStreams;
    try {
      child = spawn(file, args, {
        cwd: options.cwd,
        env: options.env,
        windowsHide: true,
        // A separate process group lets us kill the program together with its children.
        detached: process.platform !== 'win32',
        stdio: ['pipe', 'pipe', 'pipe'],
      });
    } catch (error) {
      // Only a few reasons, such as a missing program, lead to an "error" event.
      const stderr = errorMessage(error);
      resolve({ exitCode: null, stdout: '', stderr, timedOut: false, truncated: false });
      return;
    }
    const stdout = new BoundedOutput(maxOutput);
    const stderr = new BoundedOutput(maxOutput);
    child.stdout.on('data', (chunk: Buffer) => stdout.add(chunk));
    child.stderr.on('data', (chunk: Buffer) => stderr.add(chunk));
    // A program that ignores its input closes the pipe early; the exit code reports real failures.
    child.stdin.on('error', () => {});
    child.stdin.end(options.input);

    let timedOut = false;
    let outputTimer: NodeJS.Timeout | undefined;
    const stop = (): void => {
      killProcessTree(child.pid);
      outputTimer ??= setTimeout(() => {
        child.stdout.destroy();
        child.stderr.destroy();
        finish(child.exitCode);
      }, killedOutputMs);
    };
    const timer = setTimeout(
      () => {
        timedOut = true;
        stop();
      },
      Math.min(options.timeout ?? defaultTimeout, longestTimerMs),
    );
    signal?.addEventListener('abort', stop, { once: true });

    const finish = (exitCode: number | null, failure = ''): void => {
      clearTimeout(timer);
      clearTimeout(outputTimer);
      signal?.removeEventListener('abort', stop);
      if (signal?.aborted) {
        reject(signal.reason);
        return;
      }
      const truncated = stdout.truncated || stderr.truncated;
      resolve({
        exitCode,
        ...(child.signalCode && { signal: child.signalCode }),
        stdout: stdout.text(),
        stderr: stderr.text() + failure,
        timedOut,
        truncated,
      });
    };
    child.once('error', (error) => finish(null, errorMessage(error)));
    child.once('close', (exitCode) => finish(exitCode));
  });
};

class BoundedOutput {
  truncated = false;
  readonly #chunks: Buffer[] = [];
  #left: number;

  constructor(limit: number) {
    this.#left = limit;
  }

  add(chunk: Buffer): void {
    if (chunk.length > this.#left) this.truncated = true;
    if (this.#left === 0) return;
    const kept = chunk.subarray(0, this.#left);
    this.#chunks.push(kept);
    this.#left -= kept.length;
  }

  text(): string {
    return Buffer.concat(this.#chunks).toString('utf8');
  }
}
