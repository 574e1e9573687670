import type { ReadableSpan, SpanProcessor } from '@opentelemetry/sdk-trace-base';
import { describe, expect, onTestFinished, test } from 'vitest';
import { delay } from '#shared/async/abort.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { type OtlpCollector, startOtlpCollector } from '#test/otlp-collector.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { LazyOtlpAgentTraceProvider } from './agent-trace-service.ts';
import { NativeRootExporter, RootSpanProcessor } from './span-pipeline.ts';
import { createSpan } from './spans.ts';
import {
  resolveExecutionIdentity,
  resolveTraceScope,
  type TraceAccounts,
  type TraceEnvironment,
  type TraceVariables,
} from './trace-scope.ts';
import type { NativeTracePolicy } from './types.ts';

const gateway = 'https://models.example';
const input = { conversationId: 'conversation', turnId: 'turn', runtimeScopeId: 'conversation' };

function createAccounts(user: ReturnType<TraceAccounts['getUser']> = { id: 'anna', isBiz: false }) {
  return {
    user,
    generation: 1,
    getUser() {
      return this.user;
    },
    isIdentityCalibrated: () => true,
    getIdentityScopeStatus() {
      return { sessionGeneration: this.generation, identityVersion: 1 };
    },
    ensureFreshAccessToken: async () => 'account-token',
  };
}

function resolve(environment: TraceEnvironment | TraceVariables, accounts = createAccounts()) {
  const reasons: string[] = [];
  const scope = resolveTraceScope(
    'state' in environment ? environment : { state: 'ready', values: environment },
    { accounts, getGatewayOrigin: () => gateway, getPolicy: () => undefined },
    (reason) => reasons.push(reason),
  );
  return { scope, reasons };
}

describe('where traces go', () => {
  test.each([
    [
      { OTEL_EXPORTER_OTLP_TRACES_ENDPOINT: 'http://own:1/x', DOVRI_DEV_STACK: 'a' },
      'http://own:1/x',
    ],
    [
      { DOVRI_DEV_STACK: 'dev.example', ENGINE_MAAS_MINT_STACK: 'b' },
      'https://dev.example/v1/traces',
    ],
    [{ ENGINE_MAAS_MINT_STACK: 'blue' }, 'https://blue.models.example/v1/traces'],
  ])('%o names %s', (variables, url) => {
    expect(resolve(variables).scope?.endpoint).toEqual({ url, source: Object.keys(variables)[0] });
  });

  test.each([
    [{ state: 'unreadable' } as const, 'environment_unreadable'],
    [{}, 'endpoint_unnamed'],
    [{ OTEL_EXPORTER_OTLP_TRACES_ENDPOINT: 'file:///etc' }, 'endpoint_invalid'],
    [{ DOVRI_DEV_STACK: 'no host' }, 'endpoint_invalid'],
  ])('%o names nothing', (environment, reason) => {
    expect(resolve(environment)).toEqual({ scope: undefined, reasons: [reason] });
  });

  test("only the product's own gateway sees the account's token", async () => {
    const headersFor = (url: string, headers?: string) =>
      resolve({
        OTEL_EXPORTER_OTLP_TRACES_ENDPOINT: url,
        OTEL_EXPORTER_OTLP_TRACES_HEADERS: headers,
      }).scope!.auth.getHeaders();
    const own = { authorization: 'Bearer account-token' };
    expect(await headersFor(`${gateway}/v1/traces`)).toEqual(own);
    expect(await headersFor('http://models.example/v1/traces')).toEqual({});
    expect(await headersFor('https://other.example')).toEqual({});
    const named = await headersFor('https://other.example', 'X-Key=a%20b, strange, x-rate=100%');
    expect(named).toEqual({ 'x-key': 'a b', 'x-rate': '100%' });
  });

  test('a token of another user is not used', async () => {
    const accounts = createAccounts();
    const url = `${gateway}/v1/traces`;
    const { scope } = resolve({ OTEL_EXPORTER_OTLP_TRACES_ENDPOINT: url }, accounts);
    accounts.user = { id: 'ben', isBiz: false };
    await expect(scope!.auth.getHeaders()).rejects.toThrow('The account is not available');
  });
});

test.each([
  [
    { id: 'anna', isBiz: true, orgId: 'org' },
    { state: 'organization', userId: 'anna', orgId: 'org' },
  ],
  [
    { id: 'anna', isBiz: false },
    { state: 'personal', userId: 'anna' },
  ],
  [{ id: 'anna' }, { state: 'unknown', userId: 'anna' }],
  [{ id: '' }, { state: 'unknown' }],
])('%o runs turns as %o', (user, identity) => {
  expect(resolveExecutionIdentity(createAccounts(user))).toEqual(identity);
});

interface Setting {
  collector?: OtlpCollector;
  directory?: string;
  fetch?: typeof fetch;
  policy?: NativeTracePolicy;
}

async function openService(setting: Setting = {}) {
  const { directory = temporaryDirectory() } = setting;
  const collector = setting.collector ?? (await startOtlpCollector());
  const accounts = createAccounts();
  const policy: NativeTracePolicy = { schemaVersion: 2, lateWindowMs: 1000, ...setting.policy };
  const state = { accounts, policy };
  const service = new LazyOtlpAgentTraceProvider(silentLogger);
  const close = service.connect({
    accounts,
    readEnvironment: () => ({
      state: 'ready',
      values: { OTEL_EXPORTER_OTLP_TRACES_ENDPOINT: `${collector.url}/v1/traces` },
    }),
    getGatewayOrigin: () => gateway,
    getPolicy: () => state.policy,
    fetch: setting.fetch ?? fetch,
    getJournalDirectory: () => directory,
    findConversation: () => undefined,
  });
  onTestFinished(async () => close());
  return { collector, directory, service, state, close };
}

const namesOf = ({ spans }: OtlpCollector): string[] => spans.map(({ name }) => name).toSorted();
const hangingFetch: typeof fetch = () => new Promise(() => {});
const completed = { outcome: 'completed', attributes: {} } as const;

test('a changed policy or user gets a new runtime, and the old one stops', async () => {
  const { service, state } = await openService();
  const request = { ...input, sessionId: input.conversationId };
  const first = (await service.openTurn(input))!;
  expect(service.modelRequest(request)).toBeDefined();
  state.policy = { ...state.policy, export: { maxBatchSize: 5 } };
  expect(service.modelRequest(request)).toBeUndefined();
  const second = (await service.openTurn({ ...input, turnId: 'second' }))!;
  expect(second.traceId).not.toBe(first.traceId);
  expect(service.modelRequest({ ...request, turnId: 'second' })).toBeDefined();
  state.accounts.user = { id: 'ben', isBiz: false };
  state.accounts.generation += 1;
  expect(service.modelRequest({ ...request, turnId: 'second' })).toBeUndefined();
});

test('a turn that runs while the application ends is complete after the next start', async () => {
  const { collector, directory, service, close } = await openService();
  await service.openTurn(input);
  await close();
  expect(collector.spans).toEqual([]);
  await openService({ collector, directory });
  await eventually(() => namesOf(collector)).toContain('agent.turn');
  const root = collector.spans.find(({ name }) => name === 'agent.turn')!;
  expect(root.attributes).toMatchObject({
    'nk.outcome': 'cancelled',
    'nk.termination.reason': 'host_shutdown',
  });
});

test('a collector that hangs neither delays the end of the application nor costs a span', async () => {
  const { collector, directory, service, close } = await openService({ fetch: hangingFetch });
  const turn = (await service.openTurn(input))!;
  for (let count = 0; count < 5; count += 1)
    turn.record({ name: 'agent.tool', result: 'succeeded' });
  // A delivery is under way.
  await delay(2500);
  turn.record({ name: 'agent.compaction', result: 'succeeded' });
  turn.end(completed);
  const startedAt = performance.now();
  await close();
  expect(performance.now() - startedAt).toBeLessThan(2500);
  await openService({ collector, directory });
  const tools = Array.from({ length: 5 }, () => 'agent.tool');
  const names = ['agent.compaction', ...tools, 'agent.turn', 'agent.turn.end'];
  await eventually(() => namesOf(collector)).toEqual(names);
});

test('a turn that ends while the collector hangs outlives a crash', async () => {
  let hasAsked = false;
  const { collector, directory, service, state } = await openService({
    fetch: () => {
      hasAsked = true;
      return new Promise(() => {});
    },
  });
  (await service.openTurn(input))!.end(completed);
  await eventually(() => hasAsked).toBe(true);
  const turn = (await service.openTurn({ ...input, turnId: 'second' }))!;
  turn.record({ name: 'agent.tool', result: 'succeeded' });
  turn.end(completed);
  await delay(1500);
  expect(collector.spans).toEqual([]);
  // From now on the first service writes nothing, as if it had been killed.
  state.accounts.user = { id: 'ben', isBiz: false };
  state.accounts.generation += 1;
  await openService({ collector, directory });
  const ended = ['agent.turn', 'agent.turn', 'agent.turn.end', 'agent.turn.end'];
  await eventually(() => namesOf(collector)).toEqual(['agent.tool', ...ended]);
});

test('a turn does not wait for what another user has left', async () => {
  const { service, state } = await openService({ fetch: hangingFetch });
  (await service.openTurn(input))!.end(completed);
  await delay(2500);
  state.accounts.user = { id: 'ben', isBiz: false };
  state.accounts.generation += 1;
  const startedAt = performance.now();
  expect(await service.openTurn({ ...input, turnId: 'next' })).toBeDefined();
  expect(performance.now() - startedAt).toBeLessThan(500);
});

test('a full disk keeps nothing from a collector that is there', async () => {
  const { collector, service } = await openService({ policy: { journal: { maxBytes: 1024 } } });
  const turn = (await service.openTurn(input))!;
  turn.record({ name: 'agent.tool', result: 'succeeded' });
  const request = { ...input, sessionId: input.conversationId };
  service.modelRequest(request)!.end();
  turn.end(completed);
  const names = ['agent.llm', 'agent.tool', 'agent.turn', 'agent.turn.end'];
  await eventually(() => namesOf(collector)).toEqual(names);
  expect(collector.refusals).toEqual([]);
});

test('what is said about an answer waits for the collector too', async () => {
  const { collector, service } = await openService({ policy: { retry: { cooldownMs: 1000 } } });
  const { traceId, traceparent, end } = (await service.openTurn(input))!;
  end(completed);
  await eventually(() => namesOf(collector)).toContain('agent.turn');
  collector.failure = { status: 503 };
  const spanId = traceparent.split('-')[2]!;
  expect(await service.recordAction('agent.feedback', { traceId, spanId }, {})).toBe(true);
  await delay(2500);
  collector.failure = undefined;
  await eventually(() => namesOf(collector)).toContain('agent.feedback');
});

test('nobody reads the traces of another user', async () => {
  const { collector, service, state } = await openService();
  (await service.openTurn(input))!.end(completed);
  await eventually(() => namesOf(collector)).toContain('agent.turn');
  expect(await service.readSessionDiagnostics('conversation')).toBeDefined();
  const reading = service.readSessionDiagnostics('conversation');
  state.accounts.generation += 1;
  expect(await reading).toBeUndefined();
});

describe('the root of a turn', () => {
  const createRoot = (attributes: ReadableSpan['attributes']): ReadableSpan =>
    createSpan({
      name: 'agent.turn',
      traceId: 'a'.repeat(32),
      spanId: 'b'.repeat(16),
      scope: '',
      resource: { attributes: {} } as ReadableSpan['resource'],
      attributes,
      status: { code: 0 },
      startTime: [1, 0],
      endTime: [2, 0],
    });

  test('is held back, but never more than 128 of them', async () => {
    const ordinary: ReadableSpan[] = [];
    const processor: SpanProcessor = {
      onStart() {},
      onEnd: (span) => void ordinary.push(span),
      forceFlush: async () => {},
      shutdown: async () => {},
    };
    const offers: ((isTaken: boolean) => void)[] = [];
    const roots = new RootSpanProcessor(processor, {
      canDeferRoot: () => true,
      deferRoot: () => new Promise((resolve) => offers.push(resolve)),
    });
    roots.onEnd(createRoot({ 'nk.telemetry.schema.version': 1 }));
    expect(ordinary).toHaveLength(1);
    const root = createRoot({ 'nk.telemetry.schema.version': 2 });
    for (let index = 0; index < 129; index += 1) roots.onEnd(root);
    expect(ordinary).toHaveLength(2);
    for (const [index, settle] of offers.entries()) settle(index > 0);
    await roots.forceFlush();
    expect(ordinary).toHaveLength(3);
  });

  test('leaves without its usage if the receiver declines it or fails', async () => {
    const exported: ReadableSpan[] = [];
    const fallback = {
      export: (spans: ReadableSpan[], done: (result: { code: number }) => void) => {
        exported.push(...spans);
        done({ code: 0 });
      },
      shutdown: async () => {},
    };
    const answers = [
      async () => true,
      async () => false,
      () => Promise.reject(new Error('EIO')),
      () => Promise.reject(new Error('duplicate_root_conflict')),
    ];
    const exporter = new NativeRootExporter(fallback, { takeSpan: () => answers.shift()!() });
    const root = createRoot({ 'nk.usage.state': 'pending' });
    const code = await new Promise((resolve) => {
      exporter.export([root, root, root, root], (result) => resolve(result.code));
    });
    expect(code).toBe(0);
    const states = exported.map(({ attributes }) => attributes['nk.usage.state']);
    expect(states).toEqual(['unavailable', 'unavailable']);
  });
});
