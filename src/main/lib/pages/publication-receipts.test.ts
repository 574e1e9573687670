import { expect, test } from 'vitest';
import type { MessagePart } from '#shared/messages/parts.ts';
import { parsePublication, readOutcome } from './publication-receipts.ts';

const receipt = { domain: 'Shop', version: '1', url: 'https://shop.test/', deploymentId: 'd1' };
const published = { domain: 'shop', version: '1', url: 'https://shop.test/' };

type Outcome = Parameters<typeof readOutcome>[0] extends Iterable<infer Item> ? Item : never;

const call = (fields: object, type = 'tool-mcp__nk-builtin__nuvikwork_pages_publish') =>
  ({ type, toolCallId: 'c', toolName: 'x', state: 'output-available', ...fields }) as MessagePart;

function answer(parts: MessagePart[], metadata: object = {}): Outcome {
  const completed = { traceId: 't', status: 'completed', taskStatus: 'completed' } as const;
  return { role: 'assistant', parts, metadata: { ...completed, ...metadata } };
}

const question: Outcome = { role: 'user', parts: [], metadata: {} };
const refused = call({ state: 'output-error', errorText: 'No' });
const wrapped = call(
  {
    toolName: 'nuvikwork_mcp_tool_call',
    input: { toolName: 'nuvikwork_pages_publish' },
    output: { content: [{ type: 'text', text: JSON.stringify(receipt) }] },
  },
  'dynamic-tool',
);

test.each<[string, Outcome[], ReturnType<typeof readOutcome>]>([
  ['a receipt', [answer([call({ output: receipt })])], { publication: published, failed: false }],
  ['a call through a wrapper', [answer([wrapped])], { publication: published, failed: false }],
  [
    'the later of two receipts',
    [answer([call({ output: receipt }), call({ output: { ...receipt, version: '2' } })])],
    { publication: { ...published, version: '2' }, failed: false },
  ],
  ['a failed call', [answer([refused])], { failed: true }],
  [
    'a second attempt that succeeded',
    [answer([refused, call({ output: receipt })])],
    { publication: published, failed: false },
  ],
  ['a cancelled answer', [answer([], { status: 'cancelled' })], { failed: true }],
  [
    'a failure of a later turn',
    [answer([]), question, answer([refused], { traceId: 'u' })],
    { failed: false },
  ],
  [
    'a question without an answer',
    [question, answer([call({ output: receipt })])],
    { failed: false },
  ],
])('reads the outcome of a turn: %s', (_name, messages, outcome) => {
  expect(readOutcome(messages)).toEqual(outcome);
});

test('accepts only complete receipts with a safe address', () => {
  expect(parsePublication(JSON.stringify(receipt))).toEqual(published);
  for (const change of [
    { url: 'http://shop.test/' },
    { url: 'https://ann:pw@shop.test/' },
    { deploymentId: '' },
    { domain: '///' },
  ]) {
    expect(parsePublication({ ...receipt, ...change })).toBeUndefined();
  }
  expect(parsePublication('{')).toBeUndefined();
});
