import { spawn } from 'node:child_process';
import { killProcessTree } from '#platform/system/process-tree.ts';

export interface ShellRequest {
  command: string;
  cwd: string;
  env?: Record<string, string>;
  /** The call that started the agent which asks; null for the main agent. */
  parentToolUseId?: string | null;
  /** The agent goes on meanwhile. */
  inBackground?: boolean;
  /** Ends the command and everything it started. */
  signal: AbortSignal;
  onOutput: (text: string) => void;
  /** Ends the process group of the command when this process dies first. */
  watchdog?: { prepare: () => void; add: (group: number) => void; drop: (group: number) => void };
}

/**
 * Runs one command to its end and answers its exit code, null when it was killed. It settles only after
 * the command is gone, also when the signal fires.
 */
export type RunShellCommand = (request: ShellRequest) => Promise<{ exitCode: number | null }>;

/** How long the output of a finished command may still trickle in from what it left running. */
const outputGrace = 200;

export const runPlainShellCommand: RunShellCommand = ({ command, ...request }) =>
  runProcess(process.platform === 'win32' ? 'bash.exe' : '/bin/bash', ['-c', command], request);

/** Runs a program in a process group of its own, so that its children end with it. */
export function runProcess(
  file: string,
  args: string[],
  { cwd, env, signal, onOutput, watchdog }: Omit<ShellRequest, 'command'>,
): Promise<{ exitCode: number | null }> {
  return new Promise((resolve, reject) => {
    signal.throwIfAborted();
    watchdog?.prepare();
    const child = spawn(file, args, {
      cwd,
      env,
      detached: process.platform !== 'win32',
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    if (child.pid) watchdog?.add(child.pid);
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8');
      stream.on('data', onOutput);
    }
    const kill = (): void => killProcessTree(child.pid);
    signal.addEventListener('abort', kill, { once: true });
    const finish = (exitCode: number | null): void => {
      signal.removeEventListener('abort', kill);
      if (child.pid) watchdog?.drop(child.pid);
      child.stdout.destroy();
      child.stderr.destroy();
      resolve({ exitCode });
    };
    child.once('error', (error) => {
      signal.removeEventListener('abort', kill);
      reject(error);
    });
    child.once('close', finish);
    child.once('exit', (exitCode) => {
      // A shell that was killed has left nothing running on purpose.
      if (exitCode === null) kill();
      // "server &" leaves a process that holds the output open for ever.
      setTimeout(() => finish(exitCode), outputGrace);
    });
  });
}
