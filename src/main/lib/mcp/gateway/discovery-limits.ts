import { isDeepStrictEqual } from 'node:util';
import type { CallToolResult } from '@modelcontextprotocol/server';

export const MAX_LAZY_MCP_BATCH_RESULT_BYTES = 64 * 1024;

interface UpstreamFacts {
  name: string;
  identityBinding?: unknown;
  displayName?: string;
  lastUpdated?: unknown;
  tools: unknown;
  client: unknown;
  transport: unknown;
}

/** Records the server that a lazily loaded tool belonged to when the model found it. */
interface LazyMcpOwner extends UpstreamFacts {
  upstream: UpstreamFacts;
}

const ownerFields = ['name', 'displayName', 'lastUpdated', 'tools', 'client', 'transport'] as const;

/** Returns false once the server has been reconnected or reconfigured. */
export function matchesLazyMcpOwner(
  owner: LazyMcpOwner | undefined,
  entry: UpstreamFacts,
): boolean {
  if (!owner || (owner.upstream !== entry && !owner.identityBinding)) return false;
  return (
    isDeepStrictEqual(owner.identityBinding, entry.identityBinding) &&
    ownerFields.every((field) => owner[field] === entry[field])
  );
}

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
