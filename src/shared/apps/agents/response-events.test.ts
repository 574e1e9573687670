import { expect, test } from 'vitest';
import { isAgentResponseEvent } from './response-events.ts';

const createdAt = '2026-12-28T10:00:00.000Z';
const base = { delivery: 'replayable', responseId: 'r', sequenceNumber: 3, createdAt };
const completed = { ...base, type: 'response.completed', payload: {} };
const preview = {
  delivery: 'preview',
  responseId: 'r',
  streamId: 's',
  offset: 0,
  createdAt,
  type: 'response.output_text.delta',
  payload: { delta: '' },
};
const event = (type: string, payload: object) => ({ ...base, type: `response.${type}`, payload });
const ask = (question: object, respondableBy = 'uvt') =>
  event('interaction.required', {
    interaction: { id: 'i', createdAt, type: 'user_question', respondableBy, question },
  });
const options = [{ id: 'a', label: 'A' }];
const hidden = Object.defineProperty({ text: '' }, 'itemId', { get: () => 'x', enumerable: true });

test.each<[string, unknown, boolean]>([
  ['an empty end', completed, true],
  ['a missing payload', { ...completed, payload: undefined }, false],
  ['a further member', { ...completed, more: 1 }, false],
  ['an empty text', event('output_text.done', { text: '' }), true],
  ['an empty item id', event('output_text.done', { text: '', itemId: '' }), false],
  ['an accessor', event('output_text.done', hidden), false],
  [
    'an error that a response cannot end with',
    event('failed', { error: { code: 'SESSION_BUSY', message: '' } }),
    false,
  ],
  ['a question to the application', ask({ type: 'confirm', prompt: 'Send?' }), true],
  ['a question that the host answers', ask({ type: 'confirm', prompt: 'Send?' }, 'host'), false],
  ['a choice', ask({ type: 'single_select', prompt: 'Who?', options }), true],
  ['a choice without counts', ask({ type: 'multi_select', prompt: 'Who?', options }), false],
  ['a preview', preview, true],
  ['a preview without a stream', { ...preview, streamId: '' }, false],
  ['a preview before its start', { ...preview, offset: -1 }, false],
  ['a stored preview', { ...preview, ...base }, false],
])('%s', (_what, value, isValid) => {
  expect(isAgentResponseEvent(value, '1.0.0')).toBe(isValid);
});

test('an application sees only the events that its runtime knows', () => {
  const failure = { serverName: 's', type: 'host', stage: 'connect', code: 'c', message: 'm' };
  const value = event('connector.failed', failure);
  expect(isAgentResponseEvent(value, '1.0.0-beta.5')).toBe(false);
  expect(isAgentResponseEvent(value, '1.0.0-beta.6')).toBe(true);
});
