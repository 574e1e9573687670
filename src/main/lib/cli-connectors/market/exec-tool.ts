import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import {
  type BuiltinTool,
  defineBuiltinTool,
} from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { CLI_CONNECTOR_EXEC_TOOL_NAME } from '#main/lib/host-tools/registry/relay-protocol.ts';
import { notGuests } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { errorResult, textResult } from '#main/lib/host-tools/registry/tool-results.ts';
import { translateCommonCliVmInvocation } from '#main/lib/host-tools/vm/guest/cli-invocation.ts';
import { readVmMounts } from '#main/lib/host-tools/vm/task-folders.ts';
import { getVmMountPath } from '#main/lib/host-tools/vm/vm-paths.ts';
import { cutText } from '#shared/cut-text.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { createCliEnvironment } from '../road/invocation-context.ts';
import type { CliRun } from '../road/run-cli.ts';
import { type CliTransport, listCliCommands, runCliCommand } from '../road/transports.ts';
import { type CliSpools, validateArgs } from './spools.ts';

interface Deps {
  spools: CliSpools;
  readMounts?: typeof readVmMounts;
  createEnvironment?: typeof createCliEnvironment;
}

type Invocation = z.infer<typeof inputSchema>;

const maxShownOutput = 30_000;
const inputSchema = z.preprocess(
  splitWords,
  z.object({
    command: z.string().min(1).describe('The name of the tool, such as "qrcode".'),
    args: z
      .array(z.string())
      .default([])
      .describe(
        'Used without a shell. Of the virtual machine, the tool reaches only the folders of the task.',
      ),
  }),
);

/** Runs command-line tools for agents whose shell is in the virtual machine, where it cannot reach them. */
export function createExecTool(deps: Deps): BuiltinTool {
  return defineBuiltinTool({
    name: CLI_CONNECTOR_EXEC_TOOL_NAME,
    title: 'commandTool',
    icon: 'terminal',
    subject: ({ command, args = [] }) => [command, args].flat().join(' '),
    audience: notGuests,
    needsApproval: true,
    readsOwnersData: true,
    isCommandLine: true,
    needsSecrets: true,
    description:
      "Runs a command-line tool on the user's computer, in the task folder: a tool that the user has installed or signed " +
      'in to. The skill of the tool explains its arguments. Where a skill tells you to type such a command, use this ' +
      'instead of your shell, which does not know it.',
    input: inputSchema,
    isVisible: async ({ executionEnv }) =>
      executionEnv === 'vm' && (await listCliCommands()).length > 0,
    async run(invocation, call) {
      try {
        const problem = validateArgs(invocation.args);
        if (problem) return errorResult(problem);
        const commands = await listCliCommands();
        const found = commands.find(({ command }) => command === invocation.command);
        if (!found) {
          const names = commands.map(({ command }) => command).join(', ');
          return errorResult(`There is no tool ${invocation.command}. Available: ${names}`);
        }
        return await runInSpool(found.transport, invocation, call, deps);
      } catch (error) {
        call.signal.throwIfAborted();
        return errorResult(errorMessage(error));
      }
    },
  });
}

/** Runs a command, whose longer output the agent reads from a file. */
async function runInSpool(
  transport: CliTransport,
  { command, args: given }: Invocation,
  call: HostToolCall,
  { spools, readMounts = readVmMounts, createEnvironment }: Deps,
) {
  const { chatId, subChatId, sessionId, executionScope, cwd } = call;
  const { additionalDirectories, readOnlyDirectories } = readMounts(chatId, subChatId);
  const { argv: args } = translateCommonCliVmInvocation(
    getVmMountPath(cwd),
    given,
    [cwd, ...additionalDirectories],
    readOnlyDirectories,
  );
  const owner = {
    executionScope: executionScope?.id,
    context: { chatId, subChatId, sessionId },
  };
  void spools.cleanupExpiredCliSpools();
  let isKept = false;
  let id = '';
  try {
    return await spools.run(owner, async ({ runId, directory, signal: removed }) => {
      id = runId;
      const signal = AbortSignal.any([call.signal, removed]);
      const words = { command, args };
      const result = await runCliCommand(
        transport,
        words,
        { ...call, signal },
        { createEnvironment },
      );
      if (result.stdout.length <= maxShownOutput) return formatCliExecutionOutput(result);
      const file = path.join(directory, 'output.txt');
      await writeFile(file, result.stdout, { mode: 0o600 });
      isKept = true;
      return formatCliExecutionOutput(result, file);
    });
  } finally {
    if (!isKept) await spools.removeCliSpool(id, owner);
  }
}

/** The words of a call can also stand in one list, `argv`. */
function splitWords(given: unknown): unknown {
  if (!isRecord(given) || !Array.isArray(given.argv)) return given;
  const words: unknown[] = given.argv;
  const [command, ...args] = words[0] === CLI_CONNECTOR_EXEC_TOOL_NAME ? words.slice(1) : words;
  return { command, args };
}

/** `file` holds the whole output if it is too long for the model. */
function formatCliExecutionOutput(
  { exitCode, stdout, stderr, truncated, error }: CliRun,
  file?: string,
): CallToolResult {
  const failure = error ?? (exitCode === 0 ? undefined : `exit code ${exitCode}`);
  const errors = cutText(stderr.toString().trimEnd(), maxShownOutput);
  const blocks = [
    cutText(stdout.toString(), maxShownOutput).trimEnd(),
    errors && `[stderr]\n${errors}`,
    (file !== undefined || truncated) && '[output truncated]',
    file !== undefined &&
      `[${truncated ? 'Only the beginning of the output' : 'The output'} is in ${file}]`,
    failure && `[${failure}]`,
  ];
  const text = blocks.filter(Boolean).join('\n\n') || '(no output)';
  // Whoever reads the file must not take a part for the whole.
  return { ...textResult(text), isError: failure !== undefined || truncated };
}
