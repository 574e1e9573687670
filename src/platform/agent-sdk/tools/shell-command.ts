import { spawn } from 'node:child_process';
import { killProcessTree } from '#platform/system/process-tree.ts';

export interface ShellRequest {
  command: string;
  cwd: string;
  env?: Record<string, string>;
  /** The tool call that started the requesting sub-agent, or null for the main agent. */
  parentToolUseId?: string | null;
  /** True if the agent continues while the command runs. */
  inBackground?: boolean;
  /** Aborting kills the command and all its child processes. */
  signal: AbortSignal;
  onOutput: (text: string) => void;
  /** Kills the command's process group if this process dies first. */
  watchdog?: {
    prepare: () => Record<string, string>;
    add: (group: number) => void;
    drop: (group: number) => void;
  };
}

/**
 * Runs a command and returns its exit code, or null if it was killed. It settles only after the command has
 * ended, even when aborted.
 */
export type RunShellCommand = (request: ShellRequest) => Promise<{ exitCode: number | null }>;

/** Output is collected for this many milliseconds after exit, from children that the command left running. */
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
    const marker = watchdog?.prepare();
    const child = spawn(file, args, {
      cwd,
      env: { ...(env ?? process.env), ...marker },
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
      // If the shell was killed, its remaining children were not left running on purpose.
      if (exitCode === null) kill();
      // A command such as "server &" leaves a process that keeps the output pipe open.
      setTimeout(() => finish(exitCode), outputGrace);
    });
  });
}
