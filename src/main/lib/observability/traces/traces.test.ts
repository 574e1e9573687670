import { describe, expect, it } from 'vitest';
import type { EngineFailure } from '#shared/messages/engine-failure.ts';
import { agentTraceAttributes, type Attributes } from './attributes.ts';
import { type FieldSpecification, projectFields, structuralSpan } from './engine-spans.ts';
import { buildHostOperationSpan } from './host-operations.ts';
import { tailPreview } from './input-preview.ts';
import { observationAttributes } from './observations.ts';
import {
  modelRequestOutcomeAttributes,
  turnOutcomeAttributes,
  upstreamCorrelationAttributes,
} from './outcomes.ts';

const observationId = '01a2b1ae-f934-72a9-9cc8-8c340928c1f4';

describe('what a span may say', () => {
  it('lets known keys with short values through, and quotes the model only where it worked', () => {
    const attributes = {
      'nk.turn.id': 'turn',
      'nk.error.code': 'x'.repeat(513),
      'nk.telemetry.reasons': Array.from({ length: 17 }, () => 'late'),
      'gen_ai.output.messages': 'x'.repeat(1000),
      password: 'secret',
    };
    expect(Object.keys(agentTraceAttributes(attributes, 'agent.turn'))).toEqual(['nk.turn.id']);
    expect(Object.keys(agentTraceAttributes(attributes, 'agent.llm'))).toEqual([
      'nk.turn.id',
      'gen_ai.output.messages',
    ]);
  });

  it('keeps valid observations of its own kind', () => {
    const attributes = {
      'nk.observation.id': observationId,
      'nk.tool.call.id': 'x'.repeat(257),
      'nk.tool.key': 'read',
      'nk.context.used_tokens': 5,
      'nk.context.state': 'strange',
      get 'nk.context.window_tokens'(): number {
        throw new Error('ran foreign code');
      },
    };
    const id = { 'nk.observation.id': observationId };
    expect(observationAttributes('agent.turn', attributes)).toEqual({});
    expect(observationAttributes('agent.context.budget', attributes)).toEqual({
      ...id,
      'nk.context.used_tokens': 5,
    });
    expect(observationAttributes('agent.tool.result.size', attributes)).toEqual({
      ...id,
      'nk.tool.key': 'read',
    });
  });
});

it('describes an operation of the host, whose own words hold', () => {
  const operation = { sessionId: 'session', turnId: 'turn', startedAtMs: 5, endedAtMs: 3 };
  const attributes = { 'nk.session.id': 'forged', 'nk.error.code': 'E' };
  const span = buildHostOperationSpan({
    ...operation,
    name: 'agent.turn.end',
    result: 'timed_out',
    attributes,
  });
  expect(span).toMatchObject({ startTime: 5, endTime: 5, status: { code: 2 } });
  expect(span.attributes).toMatchObject({
    'nk.session.id': 'session',
    'nk.error.code': 'E',
    'nk.telemetry.node.kind': 'lifecycle',
  });
});

describe('how it ended', () => {
  const failure = (changes: Partial<EngineFailure>) =>
    turnOutcomeAttributes({
      outcome: 'failed',
      failure: { kind: 'timeout', phase: 'turn', ...changes } as EngineFailure,
    })['nk.error.stage'];

  it('names the stage at which a turn failed', () => {
    expect(turnOutcomeAttributes({ outcome: 'cancelled' })).toEqual({
      'nk.termination.reason': 'cancelled',
    });
    expect([
      failure({ reason: 'request-timeout' }),
      failure({}),
      failure({ phase: 'initialize' }),
      failure({ kind: 'network' }),
    ]).toEqual(['model', 'unknown', 'prepare', 'transport']);
  });

  it('believes the proxy that a model call timed out', () => {
    const outcomeOf = (attributes: Attributes, timedOut = true) =>
      modelRequestOutcomeAttributes(
        { name: 'agent.llm', attributes: { 'nk.execution.result': 'failed', ...attributes } },
        { modelRequestTimedOut: () => timedOut },
      );
    expect(outcomeOf({})).toMatchObject({
      'nk.execution.result': 'timed_out',
      'nk.native.execution.result': 'failed',
    });
    const asTold = { 'nk.execution.result_source': 'native' };
    expect(outcomeOf({}, false)).toEqual(asTold);
    expect(outcomeOf({ 'nk.outcome': 'cancelled' })).toEqual(asTold);
    expect(outcomeOf(asTold)).toEqual({});
  });

  it('passes over an id that two headers claim', () => {
    const headers = {
      'X-Request-Id': 'a',
      'x-request-id': 'b',
      'request-id': 'c',
      'Trace-Id': 't',
    };
    expect(upstreamCorrelationAttributes(headers)).toEqual({
      'nk.upstream.trace.id': 't',
      'nk.upstream.request.id': 'c',
    });
  });
});

it('projects the fields of an engine, and would rather count no tokens than wrong ones', () => {
  const fields: FieldSpecification[] = [
    { sources: ['model', 'old.model'], target: 'gen_ai.request.model', type: 'text' },
    { sources: ['in', 'old.in'], target: 'gen_ai.usage.input_tokens', type: 'integer' },
    { sources: ['out'], target: 'gen_ai.usage.output_tokens', type: 'integer' },
    { sources: ['seconds'], target: 'nk.step.index', type: 'number', scale: 1000 },
    { sources: ['why'], target: 'nk.telemetry.reasons', type: 'strings' },
    { sources: ['note'], target: 'nk.error.code', type: 'text' },
  ];
  const source = {
    model: { stringValue: 'a' },
    'old.model': { stringValue: 'b' },
    in: { intValue: '5' },
    'old.in': { intValue: '6' },
    out: { intValue: '-12' },
    seconds: { doubleValue: 1.5 },
    why: { arrayValue: { values: [{ stringValue: 'late' }] } },
    note: { stringValue: 'password=abc' },
  };
  const target: Attributes = {};
  const reasons = new Set<string>();
  projectFields(source, fields, target, reasons);
  expect(target).toEqual({
    'gen_ai.request.model': 'a',
    'nk.step.index': 1500,
    'nk.telemetry.reasons': ['late'],
    'nk.usage.invalid_fields': ['gen_ai.usage.input_tokens', 'gen_ai.usage.output_tokens'],
  });
  expect(reasons).toEqual(new Set(['attribute_conflict', 'invalid_attribute']));

  const attributes = { 'nk.turn.id': 'turn', 'nk.error.code': 'E' };
  expect(structuralSpan({ name: 'x', attributes })).toEqual({
    name: 'agent.engine',
    attributes: { 'nk.turn.id': 'turn' },
  });
});

it('previews the newest messages within a budget', () => {
  expect(tailPreview([], 10)).toEqual({ json: '[]', omitted: 0, reasons: [] });
  expect(tailPreview(['aaaa', 'bb', 'cc'], 12)).toMatchObject({ json: '["bb","cc"]', omitted: 1 });
  const { json, omitted } = tailPreview(['a', '好'.repeat(500)], 10);
  const [marker] = JSON.parse(json) as [{ bytes: number; preview: string }];
  expect([omitted, marker.bytes, marker.preview]).toEqual([2, 1502, `"${'好'.repeat(85)}`]);
});

it.each(['Bearer eyJhbGciOiJIUzI1NiJ9', 'api_key=sk-123', 'token=abc123', 'https://me:pw@host/'])(
  'keeps %s out of traces',
  (secret) => {
    const kept = { 'nk.turn.ttft_ms': 12, 'gen_ai.response.model': 'small' };
    expect(agentTraceAttributes({ 'nk.error.reason': secret, ...kept })).toEqual(kept);
    const target: Attributes = {};
    const field: FieldSpecification = { sources: ['a'], target: 'nk.error.reason', type: 'text' };
    projectFields({ a: { stringValue: secret } }, [field], target, new Set());
    expect(target).toEqual({});
  },
);
