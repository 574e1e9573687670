import { existsSync, realpathSync } from 'node:fs';
import path from 'node:path';
import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { isPlainCommandName, shimName } from '#main/lib/host-tools/registry/relay-protocol.ts';
import { notGuests } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { errorResult, textResult } from '#main/lib/host-tools/registry/tool-results.ts';
import { tokenize } from '#main/lib/host-tools/sandbox/host-shell/command-paths.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRepeatable } from '#main/lib/permissions/repeatable-command.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { cutText } from '#shared/cut-text.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import {
  authorizeNamedFiles,
  createCliEnvironment,
  findWorkingDirectory,
  mayReadFile,
} from './invocation-context.ts';
import type { CliRun } from './run-cli.ts';

/** One run of a tool that the agent has typed in its shell. */
export interface CliInvocation {
  /** What the agent has typed, such as "qrcode". It is one of the transport's commands. */
  command: string;
  args: readonly string[];
  /** The whole call as one line, if it has come like that. `args` are its words, whatever they mean to a shell. */
  line?: string;
  /** The shell's directory. It exists. */
  cwd: string;
  /** What was piped to the command, if the transport reads it. */
  input?: Buffer;
  /** The whole environment for the tool, without the application's own variables. */
  env: Record<string, string>;
  /** Aborts when the agent's command or its turn ends. */
  signal: AbortSignal;
  call: HostToolCall;
}

/** Offers command-line tools to the agent's shell. */
export interface CliTransport {
  /** The internal tool through which the gateway reaches the transport, such as "lark_cli_bash". */
  toolName: string;
  description: string;
  /** The first word of each call, before the command. Without it, a call begins with the command. */
  route?: string;
  /**
   * Returns the commands that the current identity can use now. It is asked before each command of the agent's shell,
   * so it must answer from memory or with a few file system calls.
   */
  commands: () => readonly string[] | Promise<readonly string[]>;
  /** True if the tools read what is piped to them. */
  readsInput?: boolean;
  /** Runs the tool in the caller's identity scope. An error becomes the command's error output, with exit code 1. */
  run: (invocation: CliInvocation) => Promise<CliRun>;
}

/** A command that the agent's shell can reach now. */
export interface CliCommand {
  command: string;
  /** The first word of its calls. */
  shimRoute: string;
  transport: CliTransport;
}

const log = createCategoryLogger('CliConnectors');
const maxArguments = 10_000;
/** Linux allows no longer ones. */
const maxArgumentLength = 128 * 1024;
/** The shim gets all of the output. This is what hooks and reviews see of it. */
const maxShownOutput = 20_000;

const wordsSchema = z
  .object({
    argv: z.array(z.string()).optional(),
    command: z.string().optional().describe('The same as one line, without `argv`.'),
  })
  .transform(({ argv, command }) => (argv ? { argv } : { command }));

const transports = new Set<CliTransport>();
const runEnded = new Emitter<{ invocation: CliInvocation; run: CliRun }>();

/** Fires when a tool has ended, in the identity scope of its run. */
export const onCliRunEnded = runEnded.on;

export function registerCliTransport(
  transport: CliTransport,
  {
    registry = BuiltinToolRegistry.getInstance(),
    createEnvironment = createCliEnvironment,
    mayRead = mayReadFile,
  } = {},
): Dispose {
  const { toolName, description } = transport;
  const unregister = registry.registerExternalTool(
    toolName,
    {
      title: 'commandTool',
      icon: 'terminal',
      // A card shows the call of a shell with `args`.
      subject: ({ argv, command, args }) =>
        Array.isArray(argv)
          ? argv.join(' ')
          : [command, ...(Array.isArray(args) ? args : [])].join(' '),
      // The tools act with the owner's accounts.
      audience: notGuests,
      readsOwnersData: true,
      needsApproval: true,
      isCommandLine: true,
      visibility: 'internal',
      description,
      input: wordsSchema,
    },
    async (input, call) => {
      const words = readWords(transport, input);
      const line = typeof input.command === 'string' && !input.argv ? input.command : undefined;
      return answerCall(transport, { words, line }, call, { createEnvironment, mayRead });
    },
  );
  transports.add(transport);
  return () => {
    transports.delete(transport);
    unregister();
  };
}

/** Returns what the current identity can use. The first transport of a command wins. */
export async function listCliCommands(): Promise<CliCommand[]> {
  if (transports.size === 0) return [];
  const lists = Array.from(transports, async (transport) => {
    try {
      const commands = await transport.commands();
      return commands
        .filter((command) => isPlainCommandName(command) && !isReserved(command, transport))
        .map((command) => ({ command, shimRoute: transport.route ?? command, transport }));
    } catch (error) {
      log.warn('Failed to list command-line tools', { tool: transport.toolName, error });
      return [];
    }
  });
  const all = (await Promise.all(lists)).flat();
  // Some file systems keep only one dispatcher for "Tool" and "tool".
  const byName = all.toReversed().map((each) => [each.command.toLowerCase(), each] as const);
  return [...new Map(byName).values()].toReversed();
}

/** Returns whether a tool of this name would get the calls of other tools, or hide a program of the system. */
function isReserved(command: string, { route }: CliTransport): boolean {
  const name = command.toLowerCase();
  const isRoute = name !== route && Array.from(transports).some((other) => other.route === name);
  return name === shimName || isRoute || hidesSystemProgram(command);
}

/** Commands such as "ls" run without approval, so no tool may take their place. */
function hidesSystemProgram(command: string): boolean {
  // On Windows, such programs lie in Git's folder.
  if (isRepeatable(command)) return true;
  return ['/bin', '/usr/bin'].some((directory) => {
    const program = path.join(directory, command);
    // Some systems install npm's programs here, and the same tool may be among them.
    return existsSync(program) && !realpathSync(program).includes('node_modules');
  });
}

/** What a run gets from outside. */
interface Access {
  createEnvironment: typeof createCliEnvironment;
  mayRead: typeof mayReadFile;
}

/** Runs one of the transport's commands for the agent that makes the call. */
export async function runCliCommand(
  transport: CliTransport,
  words: Pick<CliInvocation, 'command' | 'args' | 'line' | 'input'>,
  call: HostToolCall,
  { createEnvironment = createCliEnvironment, mayRead = mayReadFile }: Partial<Access> = {},
): Promise<CliRun> {
  const [cwd, env] = await Promise.all([findWorkingDirectory(call), createEnvironment(call)]);
  await authorizeNamedFiles(words.args, cwd, call, mayRead);
  const invocation = { ...words, cwd, env, signal: call.signal, call };
  const run = await transport.run(invocation);
  runEnded.emit({ invocation, run });
  const { exitCode, error } = run;
  // Arguments may hold what the user keeps secret.
  log.info('Command-line tool ended', { command: words.command, exitCode, error });
  return run;
}

async function answerCall(
  transport: CliTransport,
  { words = [], line }: { words?: readonly string[]; line?: string },
  call: HostToolCall,
  access: Access,
): Promise<CallToolResult> {
  const [command, ...args] = words;
  const problem = findProblem(args);
  if (command === undefined || problem) {
    return errorResult(problem ?? `${transport.toolName} got a call of another tool.`);
  }
  if (!(await transport.commands()).includes(command)) {
    return errorResult(`${command}: not available. It may have been removed or switched off.`);
  }
  const input = transport.readsInput ? call.vzxCliRelay?.input : undefined;
  try {
    const words = { command, args, line, input };
    return toResult(command, await runCliCommand(transport, words, call, access));
  } catch (error) {
    call.signal.throwIfAborted();
    log.warn('Failed to run a command-line tool', { command, code: errorCode(error) });
    const stderr = Buffer.from(`${command}: ${errorMessage(error)}\n`);
    return toResult(command, { exitCode: 1, stdout: Buffer.alloc(0), stderr, truncated: false });
  }
}

/** Returns the command and its arguments, or undefined if the call does not begin with the transport's route. */
function readWords(
  { route }: CliTransport,
  { argv, command }: Record<string, unknown>,
): string[] | undefined {
  const words = Array.isArray(argv) ? argv : tokenize(typeof command === 'string' ? command : '');
  if (!words?.every((word) => typeof word === 'string')) return undefined;
  if (route === undefined) return words;
  return words[0] === route ? words.slice(1) : undefined;
}

function findProblem(args: readonly string[]): string | undefined {
  if (args.length > maxArguments) return `Too many arguments (at most ${maxArguments}).`;
  if (args.some((arg) => arg.includes('\0'))) return 'Arguments must not contain NUL.';
  return args.some((arg) => arg.length > maxArgumentLength)
    ? 'An argument is too long.'
    : undefined;
}

const explanations: Record<NonNullable<CliRun['error']>, string> = {
  CLI_TIMEOUT: 'took too long and was stopped',
  CLI_CANCELLED: 'was stopped',
  CLI_START_FAILED: 'could not be started',
  CLI_TERMINATION_FAILED: 'was stopped, but may still be running',
  CLI_OUTPUT_CLOSE_FAILED: 'left a program running, whose further output is lost',
};

function toResult(command: string, run: CliRun): CallToolResult {
  const { stdout, truncated, error } = run;
  // Whoever writes the output into a file must not go on with a part of it.
  const exitCode = truncated && run.exitCode === 0 ? 1 : run.exitCode;
  const notes = [
    truncated && `${command}: the output is cut because it is too long\n`,
    error && `${command}: ${explanations[error]} (${error})\n`,
  ];
  const stderr = Buffer.concat([run.stderr, Buffer.from(notes.filter(Boolean).join(''))]);
  const text = [stdout, stderr]
    .map((output) => output.subarray(0, maxShownOutput).toString())
    .filter(Boolean)
    .join('\n');
  const fallback =
    exitCode === 0 ? '(command completed with no output)' : `(exit code ${exitCode})`;
  return {
    ...textResult(cutText(text, maxShownOutput) || fallback),
    isError: exitCode !== 0,
    // A text can carry neither bytes nor an exit code.
    structuredContent: {
      exitCode,
      stdout: stdout.toString('base64'),
      stderr: stderr.toString('base64'),
    },
  };
}
