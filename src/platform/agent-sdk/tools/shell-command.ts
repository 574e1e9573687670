import { type ChildProcess, spawn } from 'node:child_process';
import { stat } from 'node:fs/promises';
import type { Socket } from 'node:net';
import { killProcessTree } from '#platform/system/process-tree.ts';
import { errorCode } from '#shared/errors.ts';
import { createOutputDecoder } from './output-decoder.ts';
import type { TimeLimit } from './time-limit.ts';

type OutputStream = 'stdout' | 'stderr';

interface ProcessExit {
  exitCode: number | null;
  /** Set if a signal ended the process. */
  signal?: NodeJS.Signals;
}

export interface ShellRequest {
  command: string;
  /** What the agent says about the command. */
  description?: string;
  cwd: string;
  env?: Record<string, string>;
  /** The tool call that runs the command. */
  toolUseId?: string;
  /** The tool call that started the requesting sub-agent, or null for the main agent. */
  parentToolUseId?: string | null;
  /** True if the agent continues while the command runs. */
  inBackground?: boolean;
  /** Aborting kills the command and all its child processes. */
  signal: AbortSignal;
  /** Stops the command's time limit, which `signal` enforces, during a wait that is not the command's fault. */
  suspendTimeLimit?: TimeLimit['suspend'];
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

/** Waits for the user's answer or a download while the request's time limit stands still. */
export function waitUntimed<Result>(
  { suspendTimeLimit }: Pick<ShellRequest, 'suspendTimeLimit'>,
  wait: () => Promise<Result>,
): Promise<Result> {
  return suspendTimeLimit ? suspendTimeLimit(wait) : wait();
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
  return runProcess(shell, bashInputArguments(), request, command);
}

/**
 * Returns the arguments that make bash run the command on its standard input, after our own `preparation`. A command may
 * hold secrets, and other users can read the arguments of every process. On Windows, arguments are also too short for
 * long documents.
 */
export function bashInputArguments(preparation = ''): string[] {
  const run = `IFS= read -r -d '' __command; exec </dev/null; eval "unset __command; $__command"`;
  return ['--norc', '-c', preparation + run];
}

/** Runs a program in a process group of its own, so that its children end with it. */
export async function runProcess(
  file: string,
  args: string[],
  request: Omit<ShellRequest, 'command'>,
  input = '',
): Promise<ProcessExit> {
  const { cwd, env, signal, watchdog } = request;
  signal.throwIfAborted();
  const marker = watchdog?.prepare();
  const child = spawn(file, args, {
    cwd,
    env: { ...(env ?? process.env), ...marker },
    detached: process.platform !== 'win32',
    windowsHide: true,
    stdio: [input ? 'pipe' : 'ignore', 'pipe', 'pipe'],
  });
  // The program may end before it has read everything.
  child.stdin?.on('error', () => {}).end(input);
  try {
    return await superviseProcess(child, request);
  } catch (error) {
    // Node blames the program when the directory is missing.
    const isMissing = errorCode(error) === 'ENOENT' && !(await stat(cwd).catch(() => undefined));
    if (!isMissing) throw error;
    throw new Error(`The directory ${cwd} does not exist any more`, { cause: error });
  }
}

/** Forwards the output of a child that leads its own process group, and kills the group on abort. */
export function superviseProcess(
  child: ChildProcess,
  { signal, onOutput, onRawOutput, watchdog }: Omit<ShellRequest, 'command' | 'cwd' | 'env'>,
): Promise<ProcessExit> {
  return new Promise((resolve, reject) => {
    if (child.pid) watchdog?.add(child.pid);
    let isFinished = false;
    const outputs = (['stdout', 'stderr'] as const).map((stream) => {
      const decoder = createOutputDecoder();
      const emit = (text: string): void => {
        if (text) onOutput(text, stream);
      };
      const output = child[stream] as Socket | null;
      output?.on('data', (bytes: Buffer) => {
        if (isFinished) return;
        onRawOutput?.(bytes, stream);
        emit(decoder.write(bytes));
      });
      return { output, flush: () => emit(decoder.end()) };
    });
    const kill = (): void => killProcessTree(child.pid);
    signal.addEventListener('abort', kill, { once: true });
    const finish = (exitCode: number | null): void => {
      if (isFinished) return;
      isFinished = true;
      signal.removeEventListener('abort', kill);
      if (child.pid) watchdog?.drop(child.pid);
      for (const { output, flush } of outputs) {
        flush();
        // A server that was left running would die of a closed pipe, so its output is still read, and dropped.
        output?.unref();
      }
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
