import type { CallToolResult } from '@modelcontextprotocol/client';
import { isRecord } from '#shared/json.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';

/** Returns a tool call's result in its protocol form, from whatever form the engine has reported. */
export function toToolResult({ output, errorText }: ToolPart): CallToolResult {
  if (errorText !== undefined) return { ...fromText(errorText), isError: true };
  if (Array.isArray(output)) return { content: output as CallToolResult['content'] };
  if (!isRecord(output)) return fromText(typeof output === 'string' ? output : '');
  const { content, structuredContent, _meta: meta, isError } = output;
  return {
    ...(Array.isArray(content)
      ? { content: content as CallToolResult['content'] }
      : fromText(typeof content === 'string' ? content : JSON.stringify(output))),
    ...(isRecord(structuredContent) && { structuredContent }),
    ...(isRecord(meta) && { _meta: meta }),
    ...(isError === true && { isError }),
  };
}

function fromText(text: string): CallToolResult {
  return { content: text === '' ? [] : [{ type: 'text', text }] };
}
