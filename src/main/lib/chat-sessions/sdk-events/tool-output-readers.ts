import { isRecord, parseJson } from '#shared/json.ts';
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

/** Returns the error of a media generation that must not be retried. Other tools cannot report one. */
export function parseTerminalMediaGenerationToolError(
  toolName: string,
  output: unknown,
  isTrustedMediaGenerationTool: (toolName: string) => boolean,
): { errorCode: number; errorMessage: string } | null {
  if (!isTrustedMediaGenerationTool(toolName) || !isRecord(output)) return null;
  const { success, terminal, retryable, error_code: code, error } = output;
  if (success !== false || terminal !== true || retryable !== false) return null;
  const isNumeric =
    typeof code === 'number' || (typeof code === 'string' && /^\s*\d+\s*$/.test(code));
  if (!isNumeric) return null;
  return { errorCode: Number(code), errorMessage: typeof error === 'string' ? error.trim() : '' };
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

/** Returns the id of the scheduled task in a successful result, given as a record, JSON text or content blocks. */
export function extractCronTaskIdFromToolOutput(output: unknown): string | undefined {
  if (typeof output === 'string') return readTaskId(parseJson(output));
  const first: unknown = isRecord(output) && Array.isArray(output.content) && output.content[0];
  const text = isRecord(first) && typeof first.text === 'string' ? first.text : '';
  return readTaskId(output) ?? readTaskId(parseJson(text));
}

function readTaskId(result: unknown): string | undefined {
  if (!isRecord(result) || result.success !== true) return undefined;
  const id = isRecord(result.task) ? result.task.id : result.taskId;
  return typeof id === 'string' && id !== '' ? id : undefined;
}
