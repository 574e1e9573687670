import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { addAbortSignal } from 'node:stream';
import { isSameSecret } from '#platform/system/same-secret.ts';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import { buildShellEnvironment } from '../../shell/shell-environment.ts';
import { cannotRunExitCode } from '../../shell/shell-execution.ts';
import { resolveExecutable } from './executables.ts';
import { isTrustedWindowsHostProgramTarget, matchHostPrograms, toHostPath } from './matching.ts';
import type { HostProgramEntry, HostProgramPlatform } from './preferences.ts';

const maxRequestLength = 1024 * 1024;
const timeout = 600_000;

interface BrokerOptions {
  platform: HostProgramPlatform;
  entries: readonly HostProgramEntry[];
  /** Returns whether a sandboxed command could have written the file. */
  isAgentWritable: (file: string) => boolean;
  signal: AbortSignal;
  run?: RunProgram;
}

export interface HostProgramBroker {
  port: number;
  /** Admits the relay of this one execution. */
  token: string;
  close: () => void;
}

/**
 * Listens for the relay script of one execution and runs the programs that the user has listed. A request is a
 * list of fields that each end in NUL: the token, the directory, the number of words, and the words. The answer is
 * the exit code on a line of its own, and then the output.
 */
export async function startHostProgramBroker(options: BrokerOptions): Promise<HostProgramBroker> {
  const token = randomUUID();
  const { signal, abort } = linkedAbort(options.signal);
  const server = createServer((socket) => {
    addAbortSignal(signal, socket).on('error', () => socket.destroy());
    onRequest(socket, token, ([, cwd = '', , ...words]) => {
      void runHostProgram(words, cwd, { ...options, signal }).then(({ exitCode, output }) =>
        socket.end(`${exitCode}\n${output}`),
      );
    });
  });
  await once(server.listen({ port: 0, host: '127.0.0.1', signal }), 'listening');
  return { port: (server.address() as AddressInfo).port, token, close: () => abort() };
}

/** Calls `handle` with the fields of a request. Collects nothing of a program that does not know the token. */
function onRequest(socket: Socket, token: string, handle: (fields: string[]) => void): void {
  let received = '';
  socket.setEncoding('utf8').on('data', (text: string) => {
    received += text;
    const [sentToken = '', ...rest] = received.split('\0');
    const isRefused =
      rest.length > 0 ? !isSameSecret(token, sentToken) : sentToken.length > token.length;
    if (isRefused || received.length > maxRequestLength) return void socket.destroy();
    const fields = [sentToken, ...rest].slice(0, -1);
    if (fields.length !== 3 + Number(fields[2])) return;
    socket.removeAllListeners('data');
    handle(fields);
  });
}

/** Runs a program that the user has listed. A refusal is reported like a failure of the program. */
export function runHostProgram(
  words: string[],
  directory: string,
  options: BrokerOptions,
): Promise<{ exitCode: number; output: string }> {
  return runTrustedProgram(words, directory, options).catch((error: unknown) => ({
    exitCode: cannotRunExitCode,
    output: `${errorMessage(error)}\n`,
  }));
}

async function runTrustedProgram(
  [word = '', ...args]: string[],
  directory: string,
  { platform, entries, isAgentWritable, signal, run = runProgram }: BrokerOptions,
): Promise<{ exitCode: number; output: string }> {
  // The host's own variables are used, so that the sandbox can neither choose the program nor inject code.
  const env = buildShellEnvironment();
  const cwd = toHostPath(directory, platform);
  const { executable } = await resolveExecutable(word, { platform, cwd, env });
  const matches = matchHostPrograms(entries, platform, executable);
  const isTrusted =
    platform === 'win32'
      ? isTrustedWindowsHostProgramTarget(executable, matches)
      : matches.length > 0;
  if (!isTrusted || isAgentWritable(executable)) {
    throw new Error(`${executable} is not a program that the user lets run outside the sandbox.`);
  }
  const { exitCode, stdout, stderr } = await run(executable, args, { cwd, env, signal, timeout });
  return { exitCode: exitCode ?? cannotRunExitCode, output: stdout + stderr };
}
