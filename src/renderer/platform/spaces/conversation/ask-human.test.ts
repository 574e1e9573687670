import { expect, it } from 'vitest';
import {
  mapAskHumanSubmissionResult,
  parseAskHumanRpcMessage,
  readA2uiPathLabels,
  readAskHumanStructuredContent,
} from './ask-human.ts';

const encode = (...lines: string[]): string => Buffer.from(lines.join('\n')).toString('base64');

function cardLine(outputId: string): string {
  const action = { submit_protocol: 'ask_human/v2', interaction: { output_id: outputId } };
  return JSON.stringify({ a2ui: `card ${outputId}`, action });
}

const message = {
  contentType: 'text/agent' as const,
  visibility: 'active' as const,
  messageStatus: 'final',
  structuredContent: encode('{"event":{}}', cardLine('first'), '', cardLine('second')),
};

it('finds the last open question in a message', () => {
  const card = { outputId: 'second', a2ui: 'card second' };
  expect(readAskHumanStructuredContent(message)).toEqual(card);
  expect(readAskHumanStructuredContent({ ...message, messageStatus: undefined })).toEqual(card);
});

it.each([
  ['an answer that is still being written', { messageStatus: 'streaming' }],
  ['a removed message', { visibility: 'removed' as const }],
  ['a message of a member', { contentType: 'text/plain' as const }],
  ['a line that is no object', { structuredContent: encode(cardLine('a'), '[]') }],
  ['Base64 with a line break', { structuredContent: `${message.structuredContent}\n` }],
  ['Base64 without its padding', { structuredContent: encode(cardLine('ab')).replace(/=+$/, '') }],
  ['invalid UTF-8', { structuredContent: Buffer.from([0x22, 0xff, 0x22]).toString('base64') }],
  ['a settled question', { structuredContent: encode('{"a2ui":"card","closed":{}}') }],
  ['a question without an output', { structuredContent: encode(cardLine('')) }],
])('finds no question in %s', (_name, change) => {
  expect(readAskHumanStructuredContent({ ...message, ...change })).toBeUndefined();
});

it('reads the labels of the fields from every form of an A2UI document', () => {
  const field = (path: string, label: unknown) => ({ label, value: { '@path': path } });
  const created = { createSurface: { components: [field('/a', 'Old'), field('/b', 'B')] } };
  const updated = { updateComponents: { components: [field('/a', 'New'), field('/c', 3), null] } };
  const labels = [
    ['/a', 'New'],
    ['/b', 'B'],
  ];
  for (const text of [
    JSON.stringify([created, updated]),
    JSON.stringify({ messages: [created, updated] }),
    `${JSON.stringify(created)}\n\n${JSON.stringify(updated)}`,
  ]) {
    expect([...readA2uiPathLabels(text)]).toEqual(labels);
  }
  expect(readA2uiPathLabels(`${JSON.stringify(created)}\n{broken`).size).toBe(0);
});

const reply = (result: object): string => JSON.stringify({ jsonrpc: '2.0', id: 7, result });
const answers = [{ questionId: 'q', values: ['a', 'b'] }];
const submit = { outcome: 'selected', optionId: 'submit' };

it('reads replies that are written in the agreed form', () => {
  const requestId = 7;
  expect(parseAskHumanRpcMessage(reply({ outcome: submit, _meta: { answers } }))).toEqual({
    requestId,
    reply: { kind: 'question', answers },
  });
  expect(parseAskHumanRpcMessage(reply({ outcome: submit }))).toEqual({
    requestId,
    reply: { kind: 'select', optionId: 'submit' },
  });
  expect(parseAskHumanRpcMessage(reply({ outcome: { outcome: 'cancelled' } }))).toEqual({
    requestId,
    reply: { kind: 'cancel' },
  });
  expect(parseAskHumanRpcMessage('{"jsonrpc":"2.0","method":"session/cancel"}')).toBeUndefined();
  const optionId = 'x'.repeat(65_536 - reply({ outcome: { ...submit, optionId: '' } }).length);
  const longest = reply({ outcome: { ...submit, optionId } });
  expect(parseAskHumanRpcMessage(longest)?.reply).toEqual({ kind: 'select', optionId });
  expect(() => parseAskHumanRpcMessage(longest.replace('xx', 'xéx'))).toThrow('INVALID_INPUT');
});

it.each([
  ['a space in the notification', '{"jsonrpc": "2.0","method":"session/cancel"}'],
  ['more in the notification', '{"jsonrpc":"2.0","method":"session/cancel","params":{}}'],
  [
    'another order of keys',
    '{"id":7,"jsonrpc":"2.0","result":{"outcome":{"outcome":"cancelled"}}}',
  ],
  ['more in the reply', reply({ outcome: submit, extra: 1 })],
  ['metadata without answers', reply({ outcome: submit, _meta: {} })],
  [
    'answers to another option',
    reply({ outcome: { ...submit, optionId: 'a' }, _meta: { answers } }),
  ],
  ['answers to a cancellation', reply({ outcome: { outcome: 'cancelled' }, _meta: { answers } })],
])('refuses %s', (_name, text) => {
  expect(() => parseAskHumanRpcMessage(text)).toThrow('INVALID_INPUT');
});

const accepted = { outputId: 'o', code: 'SUBMISSION_ACCEPTED', state: 'ANSWERED' };
const fault = { field: 'f', path: '/f', code: 'required', message: 'Missing' };

it.each([
  [202, accepted, { kind: 'accepted' }],
  [202, { ...accepted, outputId: undefined }, { kind: 'unknown' }],
  [202, { ...accepted, state: 'OPEN' }, { kind: 'unknown' }],
  [200, accepted, { kind: 'unknown' }],
  [403, 'broken', { kind: 'forbidden' }],
  [400, 'broken', { kind: 'invalid', errors: [] }],
  [400, { code: 'OTHER', fieldErrors: [fault] }, { kind: 'invalid', errors: [] }],
  [
    400,
    { outputId: 'o', code: 'INVALID_SUBMISSION', fieldErrors: [{ ...fault, more: 1 }] },
    { kind: 'invalid', errors: [fault] },
  ],
  [400, { outputId: 'other', code: 'INVALID_SUBMISSION' }, { kind: 'unknown' }],
  [409, 'broken', { kind: 'conflict' }],
  [409, { outputId: 'o' }, { kind: 'conflict' }],
])('understands the answer %s %j', (status, content, outcome) => {
  const body = Buffer.from(content === 'broken' ? '{' : JSON.stringify(content));
  expect(mapAskHumanSubmissionResult({ status, body, outputId: 'o' })).toEqual(outcome);
});
