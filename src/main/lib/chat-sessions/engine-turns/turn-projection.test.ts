import { expect, test } from 'vitest';
import { engineEvent } from '#main/lib/agent-engines/events/engine-event.ts';
import { conversationLogger } from '#shared/bound-logger.ts';
import { silentLogger } from '#shared/logger.ts';
import { RuntimeEventEnvelopeSequencer } from '../projection/runtime-events/envelope.ts';
import { McpToolResultSidecar } from '../sdk-events/mcp-tool-result-sidecar.ts';
import type { EngineRuntime } from './engine-runtime.ts';
import { EngineTurnProjection } from './turn-projection.ts';

test("the tool side recognises a sub-agent's call at once", () => {
  const key = { sourceChatId: 'chat', subChatId: 'sub-chat', turnGeneration: 1 };
  const sidecar = new McpToolResultSidecar();
  sidecar.activateTurnGeneration(key);
  const scope = {
    runtimeEpochId: 'epoch',
    hostSessionId: 'host',
    harnessId: 'vudivadaz',
    harnessSessionId: 'session',
  };
  const runtime = {
    session: { engineId: 'vudivadaz' },
    tools: { toHostName: (name: string) => name },
    scope,
    sequencer: new RuntimeEventEnvelopeSequencer(),
  } as unknown as EngineRuntime;
  const log = conversationLogger(silentLogger, key.subChatId);
  const projection = new EngineTurnProjection(
    { key, turnId: 'turn', getRuntime: () => runtime, log },
    {
      sidecar,
      mediaStore: { persist: () => Promise.reject(new Error('No media')) },
      apiErrors: {},
    },
  );

  const input = { command: 'ls' };
  const toolName = 'mcp__nk-builtin__Bash';
  void projection.project(engineEvent('ToolCallStart', { toolCallId: 'call', toolName, input }), {
    kind: 'child-run',
    childRunId: 'agent',
    parentToolCallId: 'agent',
    depth: 1,
  });
  expect(sidecar.claimToolUse({ ...key, adaptorToolName: 'Bash', arguments: input })).toBe('call');
});
