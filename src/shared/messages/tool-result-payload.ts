import type { z } from 'zod';
import { isRecord, parseJson } from '#shared/json.ts';

const maxDepth = 5;
const maxTextLength = 4 * 1024 * 1024;

/**
 * The payload that a tool's result carries for the interface. It may be the result itself, its structured
 * content, or JSON in one of its texts, and that several times inside each other.
 */
export function parseStructuredToolResult<Payload>(
  result: unknown,
  schema: z.ZodType<Payload>,
  depth = 0,
): Payload | undefined {
  if (depth > maxDepth) return undefined;
  const own = schema.safeParse(result);
  if (own.success) return own.data;
  if (typeof result === 'string') {
    if (result.length > maxTextLength) return undefined;
    const value = parseJson(result);
    return value === undefined ? undefined : parseStructuredToolResult(value, schema, depth + 1);
  }
  if (!isRecord(result) || result.isError === true) return undefined;
  if (result.structuredContent !== undefined) {
    return schema.safeParse(result.structuredContent).data;
  }
  if (!Array.isArray(result.content)) return undefined;
  for (const block of result.content as unknown[]) {
    if (!isRecord(block) || block.type !== 'text') continue;
    const payload = parseStructuredToolResult(block.text, schema, depth + 1);
    if (payload !== undefined) return payload;
  }
  return undefined;
}
