import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import type { BuiltinTool } from '../registry/builtin-tool-registry.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import { everybody, noSubject } from '../registry/tool-declaration.ts';
import { errorResult, parseToolInput } from '../registry/tool-results.ts';

/** What a tool must say about itself, for tests in which only its work matters. Its calls need approval. */
export const plainTool = {
  title: 'run',
  icon: 'plug',
  subject: noSubject,
  audience: everybody,
  needsApproval: true,
  input: z.looseObject({}),
} as const satisfies Omit<BuiltinTool, 'name' | 'run'>;

/** Calls a tool with the words of a model, as the gateway does once the call is approved. */
export async function callTool(
  tool: BuiltinTool,
  given: Record<string, unknown>,
  call: HostToolCall,
): Promise<CallToolResult> {
  let input: Record<string, unknown>;
  try {
    input = parseToolInput(tool.input, given);
  } catch (error) {
    return errorResult(errorMessage(error));
  }
  return tool.run(input, call);
}
