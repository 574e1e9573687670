import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { errorResult, textResult } from '../registry/tool-results.ts';

const toolName = 'cli_connector_exec';
const stringsSchema = z.array(z.string());

interface CliExecutionResult {
  ok: boolean;
  exitCode: number | null;
  stdout: string;
  stderr: string;
  truncated: boolean;
  error?: string;
}

/** Reads a call that is given either as `argv` or as `command` and `args`. */
export function normalizeInvocation(
  input: Record<string, unknown>,
): { command: string; args: string[] } | { error: string } {
  if (Array.isArray(input.argv)) {
    const { data: argv } = stringsSchema.safeParse(input.argv);
    if (!argv) return { error: 'Invalid argv: all elements must be strings' };
    const [command = '', ...args] = argv[0] === toolName ? argv.slice(1) : argv;
    return { command, args };
  }
  const { command } = input;
  if (typeof command !== 'string' || command === '')
    return { error: 'Invalid command: must be a non-empty string' };
  const { data: args } = stringsSchema.safeParse(input.args ?? []);
  return args ? { command, args } : { error: 'Invalid args: must be an array of strings' };
}

export function formatCliExecutionOutput(result: CliExecutionResult): CallToolResult {
  const { ok, exitCode, stdout, stderr, truncated } = result;
  const error = result.error || 'CLI execution failed';
  if (!ok && exitCode === null && !stdout && !stderr) return errorResult(error);
  const blocks = [
    stdout.trimEnd(),
    stderr.trimEnd() && `[stderr]\n${stderr.trimEnd()}`,
    truncated && '[output truncated]',
    !ok && `[${error}]`,
  ];
  return { ...textResult(blocks.filter(Boolean).join('\n\n') || '(no output)'), isError: !ok };
}
