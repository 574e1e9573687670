import type { CallToolResult } from '@modelcontextprotocol/server';
import type { UtilityTool } from '#main/lib/agent-engines/model-gateway/utility-query.ts';
import { firstText } from '#main/lib/host-tools/registry/tool-results.ts';
import type { AwarenessMutationLease } from '../mutation-lock.ts';
import { createAwarenessMemoryUtilityTool } from '../tools/memory-tools.ts';
import type { toReflectionToolCalls } from './reflection-actions.ts';

export type RecordedCall = Parameters<typeof toReflectionToolCalls>[0][number];

interface RecordedTool {
  tool: UtilityTool;
  /** Resolves when the last call is in the record. A cancelled query does not wait for it. */
  whenIdle: () => Promise<unknown>;
}

/** Returns the memory tool. It keeps a record of its calls, because a cancelled query returns none. */
export function createRecordedTool(
  {
    reviewId: correlationId,
    mutationLease,
    signal,
  }: { reviewId: string; mutationLease: AwarenessMutationLease; signal: AbortSignal },
  calls: RecordedCall[],
): RecordedTool {
  const tool = createAwarenessMemoryUtilityTool({
    sourceChatId: null,
    correlationId,
    mutationLease,
  });
  const run: UtilityTool['execute'] = async (input, context) => {
    signal.throwIfAborted();
    const result = await tool.execute(input, context);
    calls.push({ name: tool.name, input, resultText: firstText(result as CallToolResult) });
    return result;
  };
  let running: Promise<unknown> = Promise.resolve();
  return {
    tool: {
      ...tool,
      execute(input, context) {
        const call = run(input, context);
        running = Promise.allSettled([call]);
        return call;
      },
    },
    whenIdle: () => running,
  };
}
