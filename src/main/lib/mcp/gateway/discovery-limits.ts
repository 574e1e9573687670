import type { CallToolResult } from '@modelcontextprotocol/server';

export const MAX_LAZY_MCP_BATCH_RESULT_BYTES = 64 * 1024;

/** Returns the details of several tools, leaving out the largest until the rest fits. */
export function finalizeLazyMcpBatch(
  entries: readonly { toolName: string; status: string }[],
): CallToolResult {
  const sizeOf = (value: object): number => Buffer.byteLength(JSON.stringify(value));
  const tools = [...entries];
  const fits = (): boolean => sizeOf({ tools }) <= MAX_LAZY_MCP_BATCH_RESULT_BYTES;
  const largestFirst = entries
    .map((entry, index) => ({ entry, index, size: sizeOf(entry) }))
    .filter(({ entry }) => entry.status === 'ok')
    .sort((a, b) => b.size - a.size);
  for (const { entry, index, size } of largestFirst) {
    if (fits()) break;
    const replacement = {
      toolName: entry.toolName,
      status: 'budget_exceeded',
      message: 'Request separately.',
    };
    if (sizeOf(replacement) < size) tools[index] = replacement;
  }
  if (fits()) return { content: [{ type: 'text', text: JSON.stringify({ tools }) }] };
  const text = 'Batch output limit reached; request tool details separately.';
  return { isError: true, content: [{ type: 'text', text }] };
}
