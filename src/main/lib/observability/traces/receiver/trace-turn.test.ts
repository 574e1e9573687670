import type { ReadableSpan } from '@opentelemetry/sdk-trace-base';
import { describe, expect, it } from 'vitest';
import { createSpan, isAnomaly } from '../spans.ts';
import type { NativeTracePolicy } from '../types.ts';
import { ModelInputCursor } from './input-cursor.ts';
import { MODEL_PROXY_SCOPE, type TraceNode, TraceTurn } from './trace-turn.ts';

const context = { traceId: 'trace', rootSpanId: 'root', traceparent: '' };

function createTurn(policy: NativeTracePolicy, nativeUsageOnly = false) {
  const input = { conversationId: 'conversation', turnId: 'turn', runtimeScopeId: 'scope' };
  const turn = new TraceTurn(input, context, { policy, expiresAt: 1, nativeUsageOnly });
  const add = (
    spanId: string,
    parentSpanId: string,
    category?: TraceNode['category'],
    more: Partial<ReadableSpan & Pick<TraceNode, 'excluded' | 'details'>> & { scope?: string } = {},
  ): TraceNode => {
    const { excluded = false, details = {}, ...facts } = more;
    const span = createSpan({
      traceId: 'trace',
      spanId,
      parentSpanId,
      name: spanId,
      scope: '',
      resource: { attributes: {} } as ReadableSpan['resource'],
      attributes: {},
      status: { code: 0 },
      startTime: [1, 0],
      endTime: [2, 0],
      ...facts,
    });
    const node = {
      span,
      anomaly: isAnomaly(span),
      bytes: 1,
      category,
      excluded,
      exported: false,
      isStored: false,
      details,
      exportAttributes: {},
      exportOmit: [],
    };
    turn.nodes.set(spanId, node);
    turn.topology.add(spanId, parentSpanId);
    return node;
  };
  const listConnected = () => turn.listConnected().map(({ span }) => span.name);
  return { turn, add, listConnected };
}

describe('the older schema', () => {
  const policy: NativeTracePolicy = { schemaVersion: 1, categories: ['tool'], maxDepth: 3 };

  it('delivers a wanted span with all that lies between it and the root', () => {
    const { turn, add, listConnected } = createTurn(policy);
    add('tool', 'inner', 'tool', { attributes: { 'nk.tool.key': 'Read' } });
    const inner = add('inner', 'root', undefined, { attributes: { 'nk.tool.key': 'secret' } });
    add('unwanted', 'root', 'llm');
    expect(listConnected()).toEqual(['inner', 'tool']);
    expect(turn.project(inner)).toMatchObject({ name: 'agent.engine', attributes: {} });
  });

  it.each([
    [
      'too long',
      [
        ['b', 'c'],
        ['c', 'd'],
        ['d', 'root'],
      ],
    ],
    ['a circle', [['b', 'a']]],
    ['broken', []],
  ])('delivers nothing if the chain is %s', (_fault, parents) => {
    const { add, listConnected } = createTurn(policy);
    add('a', 'b', 'tool');
    for (const [spanId = '', parentId = ''] of parents) add(spanId, parentId);
    expect(listConnected()).toEqual([]);
  });
});

describe('the current schema', () => {
  const failed = { status: { code: 2 } };

  it('keeps the categories of the policy, and whatever failed', () => {
    const { add, listConnected } = createTurn({ schemaVersion: 2, categories: ['tool'] });
    add('execute', 'root', 'execute');
    add('wait', 'root', 'wait');
    add('failed wait', 'root', 'wait', failed);
    add('failed call', 'root', 'llm', failed);
    add('own root', 'root', 'tool', { excluded: true });
    add('below own root', 'own root', 'tool');
    add('early', 'not here yet', 'tool');
    expect(listConnected()).toEqual(['execute', 'failed wait', 'below own root']);
  });

  it("may keep only the host's own measurements", () => {
    const { add, listConnected } = createTurn({ schemaVersion: 2 }, true);
    add('engine', 'root', 'llm');
    add('proxy', 'root', 'model.http', { scope: MODEL_PROXY_SCOPE });
    expect(listConnected()).toEqual(['proxy']);
  });

  it('numbers steps as they arrive, and says if that is not the order of their starts', () => {
    const { turn, add } = createTurn({ schemaVersion: 2 });
    const steps = [5, 9, 7, 10].map((second) =>
      add(`step ${second}`, 'root', 'step', { startTime: [second, 0] }),
    );
    for (const step of [...steps, steps[0]!]) turn.numberStep(step);
    const unverified = { 'nk.step.order': 'arrival_unverified' };
    expect(steps.map(({ exportAttributes }) => exportAttributes)).toEqual([
      { 'nk.step.index': 0, 'nk.step.kind': 'initial' },
      { 'nk.step.index': 1, 'nk.step.kind': 'continuation' },
      { 'nk.step.index': 2, 'nk.step.kind': 'continuation', ...unverified },
      { 'nk.step.index': 3, 'nk.step.kind': 'continuation', ...unverified },
    ]);
  });

  it('repeats no earlier message in the input of a later call', () => {
    const { turn, add } = createTurn({ schemaVersion: 2 });
    const cursor = new ModelInputCursor();
    const project = (messages: string[]) => {
      const details = {
        'gen_ai.input.messages': JSON.stringify(messages),
        'gen_ai.system_instructions': 'Be kind.',
      };
      const attributes = { 'nk.llm.purpose': 'agent' };
      const node = add(`call ${messages.length}`, 'root', 'llm', { details, attributes });
      turn.projectLlmInput(node, cursor);
      return turn.project(node).attributes;
    };
    expect(project(['one'])).toMatchObject({
      'gen_ai.input.messages': '["one"]',
      'gen_ai.system_instructions': 'Be kind.',
    });
    const second = project(['one', 'two']);
    expect(second).toMatchObject({
      'gen_ai.input.messages': '["two"]',
      'nk.capture.reasons': ['input_prefix_omitted'],
      'nk.capture.state': 'partial',
    });
    expect(second).not.toHaveProperty('gen_ai.system_instructions');
    expect(project(['other'])).toMatchObject({ 'gen_ai.input.messages': '["other"]' });
  });
});
