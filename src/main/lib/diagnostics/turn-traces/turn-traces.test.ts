import { describe, expect, onTestFinished, test, type TestContext } from 'vitest';
import { createEngineChat } from '#main/lib/chat-sessions/engine-turns/test/engine-chat.ts';
import { createTestChat, type TestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { agentTraceService } from '#main/lib/observability/traces/agent-trace-service.ts';
import type { NativeTracePolicy } from '#main/lib/observability/traces/types.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { eventually } from '#test/eventually.ts';
import { type OtlpCollector, startOtlpCollector } from '#test/otlp-collector.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { traceTurns } from './turn-traces.ts';

const policy: NativeTracePolicy = {
  schemaVersion: 2,
  captureMode: 'diagnostic',
  lateWindowMs: 1000,
  exportIntervalMs: 100,
  export: { batchDelayMs: 100 },
  retry: { initialDelayMs: 1000, maxDelayMs: 1000, cooldownMs: 1000 },
};

/** Traces the turns of a conversation, and returns the function that ends it as a shutdown does. */
function traceChat(chat: TestChat, endpoint: string | undefined, directory = temporaryDirectory()) {
  const close = agentTraceService.connect({
    accounts: chat.account.manager,
    readEnvironment: () => ({
      state: 'ready',
      values: { OTEL_EXPORTER_OTLP_TRACES_ENDPOINT: endpoint },
    }),
    getGatewayOrigin: () => serviceOrigins.models,
    getPolicy: () => policy,
    fetch,
    getJournalDirectory: () => directory,
    findConversation: (sessionId) => (sessionId === 'engine-session' ? 'sub-chat' : undefined),
  });
  const { extensions, inputLatency } = chat;
  const stop = traceTurns({ extensions, inputLatency, service: agentTraceService });
  const dispose = async (): Promise<void> => {
    stop();
    await close();
  };
  onTestFinished(dispose);
  return dispose;
}

const endpointOf = ({ url }: OtlpCollector): string => `${url}/v1/traces`;
const namesOf = ({ spans }: OtlpCollector): string[] => spans.map(({ name }) => name).toSorted();

describe.each(['dovri-cli', 'opencode', 'vudivadaz'] as const)('a turn of %s', (harness) => {
  test('leaves as one trace, with its model calls and tools', async (context: TestContext) => {
    const chat = await createEngineChat(harness, context);
    const collector = await startOtlpCollector();
    traceChat(chat, endpointOf(collector));
    chat.arrange([chat.call('Glob', { pattern: '*' }), { text: 'Nothing there.' }]);
    await chat.ask('What is in the folder of Ms Secret?');
    await eventually(() => namesOf(collector)).toContain('agent.turn');

    expect(collector.refusals).toEqual([]);
    expect(namesOf(collector)).toEqual([
      'agent.input',
      'agent.llm',
      'agent.llm',
      'agent.tool',
      'agent.turn',
      'agent.turn.end',
      'agent.turn.start',
    ]);
    const { spans } = collector;
    const root = spans.find(({ name }) => name === 'agent.turn')!;
    expect(new Set(spans.map(({ traceId }) => traceId))).toEqual(new Set([root.traceId]));
    const others = spans.filter((span) => span !== root);
    expect(new Set(others.map(({ parentSpanId }) => parentSpanId))).toEqual(new Set([root.spanId]));
    const calls = spans.filter(({ name }) => name === 'agent.llm');
    const inputTokens = calls.reduce(
      (sum, { attributes }) => sum + Number(attributes['gen_ai.usage.input_tokens']),
      0,
    );
    expect(root.attributes).toMatchObject({
      'nk.harness.name': harness,
      'nk.outcome': 'completed',
      'nk.llm.call_count': 2,
      'nk.usage.state': 'complete',
      'gen_ai.usage.input_tokens': inputTokens,
    });
    const tool = spans.find(({ name }) => name === 'agent.tool')!;
    expect(tool.attributes).toMatchObject({
      'nk.tool.key': 'Glob',
      'nk.execution.result': 'succeeded',
    });
    expect(tool.endMs).toBeGreaterThanOrEqual(tool.startMs);
    expect(JSON.stringify(collector.received)).not.toMatch(/Ms Secret|Nothing there/);
  });
});

test('a turn that ended while the collector was away arrives once, after a restart', async () => {
  const chat = await createTestChat();
  const collector = await startOtlpCollector();
  collector.failure = { status: 503 };
  const directory = temporaryDirectory();
  const shutDown = traceChat(chat, endpointOf(collector), directory);
  chat.account.backend.models.arrange([{ text: 'Hello.' }]);
  await chat.submit('hello');
  await chat.idle();
  await shutDown();
  expect(collector.spans).toEqual([]);

  collector.failure = undefined;
  traceChat(chat, endpointOf(collector), directory);
  await eventually(() => namesOf(collector)).toContain('agent.turn');
  const turn = ['agent.input', 'agent.llm', 'agent.turn', 'agent.turn.end', 'agent.turn.start'];
  await eventually(() => namesOf(collector)).toEqual(turn);
  const stored = await agentTraceService.readSessionDiagnostics('engine-session');
  expect(stored).toMatchObject({ sessionId: 'sub-chat', traces: [{ ended: true }] });
});

test('a failed turn says why', async () => {
  const chat = await createTestChat();
  const collector = await startOtlpCollector();
  traceChat(chat, endpointOf(collector));
  chat.account.backend.faultInjector.arrange([{ path: '/v1/messages', times: 9, status: 400 }]);
  await chat.submit('hello');
  await chat.idle();
  await eventually(() => namesOf(collector)).toContain('agent.turn');
  const root = collector.spans.find(({ name }) => name === 'agent.turn')!;
  expect(root).toMatchObject({ statusCode: 2, attributes: { 'nk.outcome': 'failed' } });
  expect(root.attributes).toMatchObject({ 'nk.error.stage': 'model', 'nk.llm.error_count': 1 });
});

test('without a named collector nothing is traced', async () => {
  const chat = await createTestChat();
  const directory = temporaryDirectory();
  traceChat(chat, undefined, directory);
  chat.account.backend.models.arrange([{ text: 'Hello.' }]);
  await chat.submit('hello');
  await chat.idle();
  expect(await agentTraceService.openProcess()).toBeUndefined();
  expect(chat.messages().at(-1)?.metadata).not.toHaveProperty('traceId');
});
