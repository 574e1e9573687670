import { type ChildProcess, spawn } from 'node:child_process';
import { StringDecoder } from 'node:string_decoder';
import { killProcessTree } from '#platform/system/process-tree.ts';

type OutputStream = 'stdout' | 'stderr';

interface ProcessExit {
  exitCode: number | null;
  /** Is set if a signal ended the process. */
  signal?: NodeJS.Signals;
}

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
  onOutput: (text: string, stream?: OutputStream) => void;
  /** Receives the output before it is decoded. */
  onRawOutput?: (bytes: Buffer, stream: OutputStream) => void;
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
export type RunShellCommand = (request: ShellRequest) => Promise<ProcessExit>;

/** Output is collected for this many milliseconds after exit, from children that the command left running. */
const outputGrace = 200;

const defaultShell = process.platform === 'win32' ? 'bash.exe' : '/bin/bash';

export function runPlainShellCommand(
  { command, ...request }: ShellRequest,
  shell = defaultShell,
): Promise<ProcessExit> {
  return runProcess(shell, ['-c', command], request);
}

/** Runs a program in a process group of its own, so that its children end with it. */
export async function runProcess(
  file: string,
  args: string[],
  request: Omit<ShellRequest, 'command'>,
): Promise<ProcessExit> {
  const { cwd, env, signal, watchdog } = request;
  signal.throwIfAborted();
  const marker = watchdog?.prepare();
  const child = spawn(file, args, {
    cwd,
    env: { ...(env ?? process.env), ...marker },
    detached: process.platform !== 'win32',
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  return superviseProcess(child, request);
}

/** Forwards the output of a child that leads its own process group, and kills the group on abort. */
export function superviseProcess(
  child: ChildProcess,
  { signal, onOutput, onRawOutput, watchdog }: Omit<ShellRequest, 'command' | 'cwd' | 'env'>,
): Promise<ProcessExit> {
  return new Promise((resolve, reject) => {
    if (child.pid) watchdog?.add(child.pid);
    for (const stream of ['stdout', 'stderr'] as const) {
      const decoder = new StringDecoder('utf8');
      const emit = (text: string): void => {
        if (text) onOutput(text, stream);
      };
      child[stream]?.on('data', (bytes: Buffer) => {
        onRawOutput?.(bytes, stream);
        emit(decoder.write(bytes));
      });
      child[stream]?.once('end', () => emit(decoder.end()));
    }
    const kill = (): void => killProcessTree(child.pid);
    signal.addEventListener('abort', kill, { once: true });
    const finish = (exitCode: number | null): void => {
      signal.removeEventListener('abort', kill);
      if (child.pid) watchdog?.drop(child.pid);
      child.stdout?.destroy();
      child.stderr?.destroy();
      resolve({ exitCode, ...(child.signalCode && { signal: child.signalCode }) });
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
