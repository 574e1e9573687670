import { createRequire } from 'node:module';
import { quoteForBash } from '#main/lib/permissions/shell-commands/quote-for-bash.ts';
import type { CliRun, CliRunOptions } from '../road/run-cli.ts';

/** Wide enough that no answer is broken over two lines, where a search for a secret would miss it. */
const columns = 2000;

/** A program that runs in a terminal. */
export interface Terminal {
  write(text: string): void;
  kill(): void;
  onData(listener: (text: string) => void): unknown;
  onExit(listener: (exit: { exitCode: number }) => void): unknown;
}

export type OpenTerminal = (
  file: string,
  args: string[],
  options: { cwd?: string; env: NodeJS.ProcessEnv; cols: number },
) => Terminal;

/** Windows has no program that opens a terminal, so an optional package does it there. Undefined elsewhere and without it. */
export function findWindowsTerminal(platform = process.platform): OpenTerminal | undefined {
  if (platform !== 'win32') return undefined;
  try {
    const load = createRequire(import.meta.url);
    return (load('@lydell/node-pty') as { spawn: OpenTerminal }).spawn;
  } catch {
    return undefined;
  }
}

/** Returns whether tools can ask their questions on this computer. */
export function hasTerminal(): boolean {
  return process.platform !== 'win32' || findWindowsTerminal() !== undefined;
}

/** Runs a tool in a terminal that `open` opens. The input arrives as if typed, and may be part of the output. */
export function runInTerminal(
  open: OpenTerminal,
  file: string,
  args: readonly string[],
  { cwd, env, input = '', timeoutMs, signal }: CliRunOptions,
): Promise<CliRun> {
  return new Promise((resolve) => {
    const terminal = open(file, [...args], { cwd, env, cols: columns });
    const output: string[] = [];
    let error: CliRun['error'];
    const stop = (reason: typeof error) => (): void => {
      error ??= reason;
      terminal.kill();
    };
    const cancel = stop('CLI_CANCELLED');
    const timer = timeoutMs === undefined ? undefined : setTimeout(stop('CLI_TIMEOUT'), timeoutMs);
    terminal.onData((text) => output.push(text));
    terminal.onExit(({ exitCode }) => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
      const stdout = Buffer.from(output.join(''));
      resolve({ exitCode, stdout, stderr: Buffer.alloc(0), truncated: false, error });
    });
    signal?.addEventListener('abort', cancel);
    if (signal?.aborted) cancel();
    else terminal.write(input.toString());
  });
}

/**
 * Returns the command that gives a tool a terminal, for the few questions that tools answer only there. What is piped to
 * it arrives as if typed, and may be part of the output.
 */
export function wrapInTerminal(
  file: string,
  args: readonly string[],
  platform = process.platform,
): [file: string, args: string[]] {
  if (platform === 'darwin') {
    // The program refuses a socket as its input, which Node gives its children in place of a pipe.
    const command = 'cat | /usr/bin/script -q /dev/null "$@"';
    return ['/bin/sh', ['-c', command, 'sh', file, ...args]];
  }
  return ['script', ['-qec', [file, ...args].map(quoteForBash).join(' '), '/dev/null']];
}
