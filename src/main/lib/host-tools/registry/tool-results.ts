import type { CallToolResult, Tool } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { convertToolInput } from '#shared/mcp/tool-input.ts';

export function textResult(text: string): CallToolResult {
  return { content: [{ type: 'text', text }] };
}

export function errorResult(text: string): CallToolResult {
  return { ...textResult(text), isError: true };
}

/** Returns the first text of a result, or an empty string. */
export function firstText({ content }: CallToolResult): string {
  return content.find((block) => block.type === 'text')?.text ?? '';
}

export function toInputSchema(schema: z.ZodType): Tool['inputSchema'] {
  return z.toJSONSchema(schema, { io: 'input' }) as Tool['inputSchema'];
}

/**
 * Parses a call as a model has sent it, with values of a similar type converted. Unknown fields are gone then. Throws an error
 * that tells the model what is wrong.
 */
export function parseToolInput<Input>(schema: z.ZodType<Input>, given: unknown): Input {
  return parseArguments(schema, convertToolInput(toInputSchema(schema), given));
}

/** Returns the arguments. Throws an error that tells the model what is wrong with them. */
export function parseArguments<Input>(schema: z.ZodType<Input>, input: unknown): Input {
  const parsed = schema.safeParse(input);
  if (parsed.success) return parsed.data;
  throw new Error(z.prettifyError(parsed.error));
}
