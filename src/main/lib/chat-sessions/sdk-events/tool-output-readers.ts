import { isRecord } from '#shared/json.ts';
import { lazyCallToolName } from '#shared/mcp/permission-invocation.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';

const imageMarker = /provided image data with mime-type: *image\/|\[Image:|^\s*Read image:/i;

/** Returns true if a tool result holds an image, or the text that engines leave in place of one. */
export function hasMcpToolResultImage(content: unknown): boolean {
  if (typeof content === 'string') {
    return content.includes('[Image content received]') || imageMarker.test(content);
  }
  if (!Array.isArray(content)) return false;
  return content.some((block) =>
    isRecord(block)
      ? block.type === 'image' || hasMcpToolResultImage(block.text)
      : hasMcpToolResultImage(block),
  );
}

/** Returns the name of the tool that a call really runs, looking through the gateway's generic call tool. */
export function resolveA2uiAdaptorToolName({
  toolName,
  input,
}: {
  toolName?: string;
  input?: unknown;
}): string | null {
  if (!toolName) return null;
  if (![lazyCallToolName, builtinToolPrefix + lazyCallToolName].includes(toolName)) return toolName;
  return (isRecord(input) && typeof input.toolName === 'string' && input.toolName) || null;
}
