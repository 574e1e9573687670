import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { TurnExtensions } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import { observeContexts } from '#main/lib/diagnostics/context-observations/start.ts';
import { traceTurns } from '#main/lib/diagnostics/turn-traces/turn-traces.ts';
import { LazyOtlpAgentTraceProvider } from '#main/lib/observability/traces/agent-trace-service.ts';
import { delay } from '#shared/async/abort.ts';
import { SHARED_DEFAULT_RUNTIME } from '#shared/profile/default-runtime.ts';
import { silentLogger } from '#shared/logger.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import { withBenchDatabase } from './database.ts';
import { median, medianTime, report, time } from './figures.ts';

// Measures what a turn pays for its trace while somebody has named a collector.

const callCount = 500;
const chunkCount = 100_000;
const user = { id: 'anna', isBiz: false };
const toolInput = { input: {}, parentToolUseId: null };
const output = 'a line of a file\n'.repeat(1000);
const text = { type: 'text-delta', id: '1', delta: 'some words ' } as const;
const sentText = Buffer.from(
  `event: content_block_delta\ndata: ${JSON.stringify({ type: 'content_block_delta', index: 0, delta: text })}\n\n`,
);

const directory = mkdtempSync(path.join(tmpdir(), 'nuvikwork-bench-'));
await withBenchDatabase(async () => {
  const service = new LazyOtlpAgentTraceProvider(silentLogger);
  const disconnect = service.connect({
    accounts: {
      getUser: () => user,
      isIdentityCalibrated: () => true,
      getIdentityScopeStatus: () => ({ sessionGeneration: 1, identityVersion: 1 }),
      ensureFreshAccessToken: async () => null,
    },
    readEnvironment: () => ({
      state: 'ready',
      values: { OTEL_EXPORTER_OTLP_TRACES_ENDPOINT: 'http://collector.example/v1/traces' },
    }),
    getGatewayOrigin: () => 'https://models.example',
    getPolicy: () => SHARED_DEFAULT_RUNTIME.agent?.policy?.nativeTrace,
    fetch: async () => Response.json({}),
    getJournalDirectory: () => directory,
    findConversation: () => undefined,
  });
  const extensions = new TurnExtensions();
  traceTurns({ extensions, inputLatency: { find: () => undefined }, service });
  observeContexts({ extensions, traces: service });
  const ids = { subChatId: 'sub-chat', hostTurnId: 'turn' };
  const { signal } = new AbortController();
  // The tracing uses no more of a turn than this.
  const turn = { ...ids, inputIds: new Set(), signal, finalStatus: 'completed' } as never;
  const releases: (() => unknown)[] = [];
  for (const enter of extensions.scopes.all) releases.push(await enter(turn));
  const emit = (event: SessionEvent): void => {
    for (const consumer of extensions.consumers.all) consumer.onEvent?.(turn, event);
  };

  const callTimes: number[] = [];
  const cpuBefore = process.cpuUsage();
  for (let call = 0; call < callCount; call += 1) {
    const toolCallId = `call-${call}`;
    const callMs = time(() => {
      emit({ type: 'tool-input-available', toolCallId, toolName: 'Read', ...toolInput });
      emit({ type: 'tool-output-available', toolCallId, output });
    });
    callTimes.push(callMs);
    await delay(20);
  }
  const { user: userTime, system: systemTime } = process.cpuUsage(cpuBefore);
  report({ name: 'tracing: added to a tool call', value: median(callTimes), unit: 'ms', aim: 1 });
  report({
    name: 'tracing: CPU time for storing and sending a tool call',
    value: (userTime + systemTime) / 1000 / callCount,
    unit: 'ms',
  });

  const { subChatId: sessionId, hostTurnId: turnId } = ids;
  const request = service.modelRequest({ sessionId, runtimeScopeId: sessionId, turnId })!;
  const chunksMs = medianTime(5, () => {
    for (let chunk = 0; chunk < chunkCount; chunk += 1) {
      request.write(sentText);
      emit(text);
    }
  });
  report({
    name: 'tracing: added to a text chunk',
    value: chunksMs / chunkCount,
    unit: 'ms',
    aim: 0.01,
  });
  for (const release of releases) await release();
  await disconnect();
});
rmSync(directory, { recursive: true, force: true });
