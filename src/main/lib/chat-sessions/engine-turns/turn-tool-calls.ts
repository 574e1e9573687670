import { randomUUID } from 'node:crypto';
import type { DefaultAgentRuntimeHost } from '#main/lib/agent-engines/runtime-host/runtime-host.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import type { McpToolResultSidecar, TurnKey } from '../sdk-events/mcp-tool-result-sidecar.ts';
import type { EngineRuntime } from './engine-runtime.ts';
import type { ToolOutcome } from './engine-tools.ts';
import type { EngineToolCall } from './tool-server.ts';

/** An engine announces a call on its standard output, which may be read after the call itself has arrived. */
const announcementWaitMs = 3000;

interface Deps {
  host: Pick<DefaultAgentRuntimeHost, 'invocationRegistry'>;
  sidecar: McpToolResultSidecar;
}

/** Runs an engine's tool call under the id that the conversation shows, and keeps its complete result. */
export async function runEngineToolCall(
  call: EngineToolCall,
  { runtime, key }: { runtime: EngineRuntime; key: TurnKey },
  { host, sidecar }: Deps,
): Promise<ToolOutcome & { announcedId?: string }> {
  const { runtimeId, runtimeScopeId } = runtime.lease;
  const fallbackId = call.toolCallId ?? randomUUID();
  const { signal, release } = host.invocationRegistry.acquire(
    { version: 1, originRef: runtimeId, toolCallId: fallbackId },
    runtimeScopeId,
    call.signal,
  );
  try {
    const described = { ...key, adaptorToolName: call.name, arguments: call.input };
    const announcedId = await waitForAnnouncement(() => sidecar.claimToolUse(described), {
      sidecar,
      signal,
    });
    const outcome = await runtime.tools.call({ ...call, id: announcedId ?? fallbackId, signal });
    const result = outcome.result.isError ? outcome.result : outcome.detail;
    sidecar.storeToolResultForCall({ ...described, toolCallId: announcedId, result });
    return { ...outcome, announcedId };
  } finally {
    release();
  }
}

async function waitForAnnouncement(
  claim: () => string | undefined,
  { sidecar, signal }: { sidecar: McpToolResultSidecar; signal: AbortSignal },
): Promise<string | undefined> {
  const known = claim();
  if (known) return known;
  let stopListening = (): void => {};
  const announced = new Promise<string>((resolve) => {
    stopListening = sidecar.onToolUseRegistered(() => {
      const id = claim();
      if (!id) return;
      stopListening();
      resolve(id);
    });
  });
  try {
    return await withDeadline(announcementWaitMs, () => announced, { signal });
  } catch {
    signal.throwIfAborted();
    return undefined;
  } finally {
    stopListening();
  }
}
