import { ROOT_CONTEXT, SpanStatusCode, trace, type Tracer } from '@opentelemetry/api';
import { OTLPTraceExporter } from '@opentelemetry/exporter-trace-otlp-http';
import { BasicTracerProvider, SimpleSpanProcessor } from '@opentelemetry/sdk-trace-base';
import { describe, expect, onTestFinished, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { type OtlpCollector, startOtlpCollector } from '#test/otlp-collector.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { openTraceRuntime } from '../open-runtime.ts';
import type { NativeTracePolicy } from '../types.ts';
import type { AgentTurnTrace, OtlpAgentTraceRuntime } from '../trace-runtime.ts';

const input = { conversationId: 'conversation', turnId: 'turn', runtimeScopeId: 'conversation' };
const done = { outcome: 'completed', attributes: {} } as const;

async function openRuntime(more: NativeTracePolicy = {}) {
  const collector = await startOtlpCollector();
  const policy: NativeTracePolicy = {
    schemaVersion: 2,
    captureMode: 'diagnostic',
    lateWindowMs: 1000,
    exportIntervalMs: 100,
    export: { batchDelayMs: 100 },
    ...more,
  };
  const url = `${collector.url}/v1/traces`;
  const runtime = openTraceRuntime(
    {
      key: 'scope',
      endpoint: { url, source: 'OTEL_EXPORTER_OTLP_TRACES_ENDPOINT' },
      auth: { identityKey: '', getHeaders: async () => ({}) },
      identity: { state: 'unknown' },
      policy,
      policyKey: '',
      dotEnv: {},
    },
    {
      fetch,
      journalDirectory: temporaryDirectory(),
      isCurrent: () => true,
      log: silentLogger,
    },
  );
  onTestFinished(() => runtime.shutdown());
  return { collector, runtime, turn: runtime.openTurn(input, Date.now())! };
}

/** Traces as an engine process does that has been started with the variables of the receiver. */
async function startEngine({ receiver }: OtlpAgentTraceRuntime): Promise<Tracer> {
  const { environment } = (await receiver.openProcess())!;
  const [name = '', token = ''] = environment.OTEL_EXPORTER_OTLP_TRACES_HEADERS!.split('=');
  const exporter = new OTLPTraceExporter({
    url: environment.OTEL_EXPORTER_OTLP_TRACES_ENDPOINT,
    headers: { [name]: decodeURIComponent(token) },
  });
  const provider = new BasicTracerProvider({ spanProcessors: [new SimpleSpanProcessor(exporter)] });
  onTestFinished(() => provider.shutdown());
  return provider.getTracer('engine');
}

function contextOf({ traceparent }: Pick<AgentTurnTrace, 'traceparent'>) {
  const [, traceId = '', spanId = ''] = traceparent.split('-');
  return trace.setSpanContext(ROOT_CONTEXT, { traceId, spanId, traceFlags: 1, isRemote: true });
}

const find = ({ spans }: OtlpCollector, name: string) => spans.find((span) => span.name === name);

test("an engine's spans join the trace of their turn", async () => {
  const { collector, runtime, turn } = await openRuntime();
  const tracer = await startEngine(runtime);
  const step = tracer.startSpan('agent.step', {}, contextOf(turn));
  const inStep = trace.setSpan(ROOT_CONTEXT, step);
  // Nobody asks for this span, so that its child moves up.
  const internal = tracer.startSpan('Session.create', {}, inStep);
  const messages = [{ role: 'user', content: 'my password is hunter2-Secret!' }];
  const call = tracer.startSpan(
    'chat practice',
    {
      attributes: {
        'gen_ai.operation.name': 'chat',
        'gen_ai.request.model': 'practice',
        'gen_ai.usage.input_tokens': 7,
        'gen_ai.usage.output_tokens': 2,
        'gen_ai.input.messages': JSON.stringify(messages),
        'nk.llm.purpose': 'agent',
        prompt: 'something that nobody asked for',
      },
    },
    trace.setSpan(ROOT_CONTEXT, internal),
  );
  call.end();
  internal.end();
  const title = { 'gen_ai.operation.name': 'chat', 'nk.llm.purpose': 'title' };
  tracer.startSpan('chat', { attributes: title }, inStep).end();
  const hook = tracer.startSpan('agent.hook.stop', {}, inStep);
  hook.setStatus({ code: SpanStatusCode.ERROR }).end();
  tracer.startSpan('chat of another trace', { attributes: title }).end();
  step.end();
  await eventually(() => find(collector, 'agent.hook')).toBeDefined();
  turn.end(done);
  await eventually(() => find(collector, 'agent.turn')).toBeDefined();

  expect(collector.refusals).toEqual([]);
  const root = find(collector, 'agent.turn')!;
  const sent = find(collector, 'agent.step')!;
  expect(sent).toMatchObject({ traceId: turn.traceId, parentSpanId: root.spanId });
  expect(sent.attributes).toMatchObject({ 'nk.step.index': 0, 'nk.step.kind': 'initial' });
  const { attributes, ...llm } = find(collector, 'agent.llm')!;
  expect(llm.parentSpanId).toBe(sent.spanId);
  expect(attributes).toMatchObject({
    'nk.step.index': 0,
    'nk.step.span.id': sent.spanId,
    'nk.native.parent_span.id': internal.spanContext().spanId,
    'gen_ai.request.model': 'practice',
    'gen_ai.usage.input_tokens': 7,
  });
  expect(attributes).not.toHaveProperty('prompt');
  expect(JSON.stringify(collector.received)).not.toContain('hunter2');
  expect(find(collector, 'agent.llm.title')).toMatchObject({ parentSpanId: sent.spanId });
  expect(collector.spans.filter(({ traceId }) => traceId !== turn.traceId)).toEqual([]);
  expect(root.attributes).toMatchObject({ 'nk.llm.call_count': 2, 'nk.usage.state': 'partial' });
});

test('a span whose parent never arrives hangs on the root and says so', async () => {
  const { collector, runtime, turn } = await openRuntime();
  const tracer = await startEngine(runtime);
  const lost = tracer.startSpan('agent.step', {}, contextOf(turn));
  tracer.startSpan('agent.tool', {}, trace.setSpan(ROOT_CONTEXT, lost)).end();
  turn.end(done);
  await eventually(() => find(collector, 'agent.tool')).toBeDefined();
  const { parentSpanId, attributes } = find(collector, 'agent.tool')!;
  expect(parentSpanId).toBe(turn.traceparent.split('-')[2]);
  expect(attributes).toMatchObject({
    'nk.telemetry.parent_resolution': 'missing_ancestor',
    'nk.telemetry.completeness': 'partial',
  });
});

test('the older schema delivers everything without a record', async () => {
  const { collector, runtime, turn } = await openRuntime({
    schemaVersion: 1,
    categories: ['tool'],
  });
  const tracer = await startEngine(runtime);
  tracer.startSpan('agent.tool', {}, contextOf(turn)).end();
  turn.end(done);
  await eventually(() => collector.spans.map(({ name }) => name).toSorted()).toEqual([
    'agent.tool',
    'agent.turn',
    'agent.turn.end',
  ]);
  const usage = find(collector, 'agent.turn')?.attributes['nk.usage.state'];
  expect(usage).toBe('unavailable');
});

test('a model request that the proxy saw time out corrects what the engine reports', async () => {
  const { collector, runtime, turn } = await openRuntime();
  const tracer = await startEngine(runtime);
  const attributes = { 'gen_ai.operation.name': 'chat', 'nk.llm.purpose': 'agent' };
  const call = tracer.startSpan('chat', { attributes }, contextOf(turn));
  const { traceId, spanId } = call.spanContext();
  const request = { sessionId: 'conversation', turnId: 'turn', runtimeScopeId: 'conversation' };
  const traceparent = `00-${traceId}-${spanId}-01`;
  runtime.receiver.modelRequest({ ...request, traceparent })!.end('timed_out');
  call.setStatus({ code: SpanStatusCode.ERROR }).end();
  await eventually(() => find(collector, 'agent.llm')).toBeDefined();
  expect(find(collector, 'agent.llm')?.attributes).toMatchObject({
    'nk.execution.result': 'timed_out',
    'nk.native.execution.result': 'failed',
    'nk.error.code': 'UPSTREAM_TIMEOUT',
  });
  expect(find(collector, 'agent.model.http')).toMatchObject({ parentSpanId: spanId });
});

describe('a model request of the host', () => {
  const foreign = `00-${'a'.repeat(32)}-${'b'.repeat(16)}-01`;

  test.each([
    ['belongs to the open turn', {}, true],
    ["may carry the engine's own trace", { traceparent: foreign }, true],
    ['needs a readable trace context', { traceparent: 'strange' }, false],
    ['of another turn is not traced', { turnId: 'other' }, false],
    ['of another runtime is not traced', { runtimeScopeId: 'other' }, false],
  ])('%s', async (_rule, more, isTraced) => {
    const { runtime } = await openRuntime();
    const request = { ...input, sessionId: input.conversationId, ...more };
    expect(runtime.receiver.modelRequest(request) !== undefined).toBe(isTraced);
  });

  test('that matches two open turns is not traced', async () => {
    const { runtime } = await openRuntime();
    runtime.openTurn(input, Date.now());
    const request = { ...input, sessionId: input.conversationId };
    expect(runtime.receiver.modelRequest(request)).toBeUndefined();
  });
});

describe('the endpoint for engines', () => {
  const engineSpan = {
    traceId: 'a'.repeat(32),
    spanId: 'b'.repeat(16),
    name: 'agent.tool',
    startTimeUnixNano: 1,
    endTimeUnixNano: 2,
  };

  async function openEndpoint(policy?: NativeTracePolicy) {
    const { runtime } = await openRuntime(policy);
    const { environment } = (await runtime.receiver.openProcess())!;
    const url = environment.OTEL_EXPORTER_OTLP_TRACES_ENDPOINT!;
    const authorization = environment.OTEL_EXPORTER_OTLP_TRACES_HEADERS!.split('=')[1]!;
    const post = async (body: BodyInit, headers: Record<string, string> = {}): Promise<number> => {
      const type = { 'content-type': 'application/json' };
      const init = { method: 'POST', body, headers: { ...type, authorization, ...headers } };
      return (await fetch(url, { ...init, duplex: 'half' } as RequestInit)).status;
    };
    return { runtime, url, authorization, post };
  }

  test('admits only what it can read from a process that it knows', async () => {
    const { post } = await openEndpoint({ maxRequestBytes: 1024 });
    expect(await post('{}')).toBe(200);
    expect(await post('{}', { authorization: 'guessed' })).toBe(401);
    expect(await post('{}', { 'content-type': 'application/x-protobuf' })).toBe(415);
    expect(await post('{')).toBe(400);
    const spans = [
      { ...engineSpan, endTimeUnixNano: 1.5 },
      { ...engineSpan, spanId: 'strange' },
    ];
    expect(await post(JSON.stringify({ resourceSpans: [{ scopeSpans: [{ spans }] }] }))).toBe(200);
    expect(await post(`"${'x'.repeat(2000)}"`)).toBe(413);
  });

  test('answers no more than eight requests at once', async () => {
    const { post } = await openEndpoint();
    const releases: (() => void)[] = [];
    const held = Array.from({ length: 8 }, () => {
      const body = new ReadableStream({
        start(controller) {
          controller.enqueue(Buffer.from('{'));
          releases.push(() => {
            controller.enqueue(Buffer.from('}'));
            controller.close();
          });
        },
      });
      return post(body);
    });
    // The ninth is answered 503, or finds no connection.
    await eventually(() => post('{}').catch(() => 503)).toBe(503);
    for (const release of releases) release();
    expect(await Promise.all(held)).toEqual(Array.from({ length: 8 }, () => 200));
  });

  test('takes no more processes than the policy allows', async () => {
    const { runtime } = await openRuntime({ maxProcesses: 1 });
    expect(await runtime.receiver.openProcess()).toBeDefined();
    expect(await runtime.receiver.openProcess()).toBeUndefined();
  });
});
