import { describe, expect, test } from 'vitest';
import {
  type AgentInputItem,
  type AgentResponse,
  agentResponseSchema,
  assertAgentInputContext,
  assertResourceRef,
  createAgentResponseRequestDigest,
  createAppSessionAgentResponseScope,
  decodeAgentResponseListCursor,
  encodeAgentResponseListCursor,
  normalizeAgentResponseContentRefs,
  parseAgentResponseScope,
} from './response-model.ts';
import { parseSessionRow } from './stored-rows.ts';

const input: AgentInputItem[] = [
  { type: 'message', role: 'user', content: [{ type: 'input_text', text: 'Draft it' }] },
];
const host = { source: 'host' } as const;
const createdAt = '2026-12-28T10:00:00.000Z';

test('equal requests have equal digests, and any difference shows', () => {
  const digest = createAgentResponseRequestDigest(host, input, { a: 1, b: 2 });
  expect(createAgentResponseRequestDigest(host, input, { b: 2, a: 1 })).toBe(digest);
  const others = [
    createAgentResponseRequestDigest(host, input),
    createAgentResponseRequestDigest(host, input, {}),
    createAgentResponseRequestDigest(host, [], { a: 1, b: 2 }),
    createAgentResponseRequestDigest(host, input, undefined, []),
  ];
  expect(new Set([digest, ...others]).size).toBe(5);
});

test('the context of a request is JSON of at most 64 kB', () => {
  const size = JSON.stringify({ input, context: '' }).length;
  const fits = 'x'.repeat(65_536 - size);
  expect(() => assertAgentInputContext(input, fits)).not.toThrow();
  expect(() => assertAgentInputContext(input, `${fits}x`)).toThrow('exceeds 65536 bytes');
  expect(() => assertAgentInputContext(input, 'é'.repeat(33_000))).toThrow('exceeds 65536 bytes');
  expect(() => assertAgentInputContext(input, { at: new Date() })).toThrow('must be JSON');
});

test('requested contents are named exactly and once', () => {
  const refs = Array.from({ length: 101 }, (_, index) => ({
    contentId: `c${index}`,
    version: '1',
  }));
  expect(normalizeAgentResponseContentRefs(refs.slice(1))).toHaveLength(100);
  expect(() => normalizeAgentResponseContentRefs(refs)).toThrow('Invalid requested Content size');
  for (const wrong of [
    { contentId: 'a', version: ' ' },
    { contentId: 'a', version: '1', more: 1 },
    { contentId: 'x'.repeat(257), version: '1' },
    refs[0],
  ]) {
    expect(() => normalizeAgentResponseContentRefs([refs[0], wrong])).toThrow('Content reference');
  }
  expect(() => assertResourceRef({ providerId: 'p', id: 'i', kind: 'site' }, 'input[0]')).toThrow(
    'resource kind is not supported',
  );
});

test('a cursor is accepted only in the form in which it was given out', () => {
  const cursor = encodeAgentResponseListCursor({ createdAt, id: 'r' });
  expect(decodeAgentResponseListCursor(cursor)).toEqual({ createdAt, id: 'r' });
  const reordered = Buffer.from(JSON.stringify({ id: 'r', createdAt, version: 1 }));
  for (const wrong of [reordered.toString('base64url'), `${cursor}=`, 'nonsense']) {
    expect(() => decodeAgentResponseListCursor(wrong)).toThrow(
      'Invalid Agent Response list cursor',
    );
  }
});

test('a scope belongs to one session, person and registration', () => {
  const binding = {
    appId: 'one',
    runtimeInstanceId: 'run',
    generation: 1,
    principal: { type: 'user', id: 'ann' },
  };
  const agent = { source: 'app', id: 'main', version: '1', digest: 'a'.repeat(64) } as const;
  const context = { binding, agent: { ...agent, scope: binding }, appSessionId: 's' };
  const scope = createAppSessionAgentResponseScope(context);
  expect(parseAgentResponseScope(scope.key)).toEqual(scope);
  expect(() => parseAgentResponseScope(` ${scope.key}`)).toThrow('resource scope key');
  const stale = { ...context, binding: { ...binding, generation: 2 } };
  expect(() => createAppSessionAgentResponseScope(stale)).toThrow('binding is inconsistent');
});

describe('a stored response', () => {
  const response: AgentResponse = {
    id: 'r',
    sessionId: 's',
    agent: host,
    status: 'completed',
    createdAt,
    input,
    output: [],
    latestSequenceNumber: 1,
  };
  const options = [{ id: 'a', label: 'A' }];
  const ask = (question: object) => ({
    pendingInteraction: {
      id: 'i',
      createdAt,
      type: 'user_question',
      respondableBy: 'uvt',
      question,
    },
  });
  const many = { type: 'multi_select', prompt: 'Who?', options };
  test.each([
    [{}, true],
    [{ status: 'ready' }, false],
    [{ agent: { source: 'host', id: 'x' } }, false],
    [{ agent: { source: 'app', id: 'x', version: '1', digest: 'A'.repeat(64) } }, false],
    [{ latestSequenceNumber: 0 }, false],
    [ask({ ...many, minItems: 0, maxItems: 1 }), true],
    [ask({ ...many, minItems: 2, maxItems: 1 }), false],
    [ask({ ...many, minItems: 0, maxItems: 2 }), false],
    [ask({ type: 'text', prompt: 'Why?', required: true, maxLength: 0 }), false],
  ])('with %o is valid: %s', (change, isValid) => {
    expect(agentResponseSchema.safeParse({ ...response, ...change }).success).toBe(isValid);
  });
});

test('a session row is read whole or not at all', () => {
  const row = {
    id: 's',
    agent_id: null,
    agent_version: null,
    agent_spec_digest: null,
    project_id: null,
    status: 'active',
    state_json: '{"a":1,"b":2}',
    revision: 1,
    created_at: createdAt,
    updated_at: createdAt,
  };
  expect(parseSessionRow(row, 'row')).toMatchObject({ agent: host, state: { a: 1, b: 2 } });
  const { status: _status, ...short } = row;
  for (const [value, message] of [
    [[row], 'row is not a record'],
    [short, 'row does not contain the exact fields'],
    [{ ...row, more: 1 }, 'row does not contain the exact fields'],
    [{ ...row, state_json: '{"b":2,"a":1}' }, 'row.state_json is not canonical JSON'],
    [{ ...row, state_json: '{' }, 'row.state_json is not valid JSON'],
    [{ ...row, agent_id: 'main' }, 'row.agent is invalid'],
  ] as const) {
    expect(() => parseSessionRow(value, 'row')).toThrow(message);
  }
});
