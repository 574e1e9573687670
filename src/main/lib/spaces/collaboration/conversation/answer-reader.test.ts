import { expect, test } from 'vitest';
import { AnswerReader } from './answer-reader.ts';

const update = (id: number, sessionUpdate: string, fields: object) => ({
  method: 'session/update',
  params: { update: { sessionUpdate, ...fields } },
  _meta: { seq_id: id, event_id: `e${id}`, turn_id: 't' },
});
const say = (id: number, text: string) =>
  update(id, 'agent_message_chunk', { content: { type: 'text', text } });
const call = (id: number, status: string) =>
  update(id, 'tool_call_update', { toolCallId: 'c', title: 'Read', status });
const fail = (id: number) => ({
  id: 't',
  error: { code: -1, message: 'interrupted' },
  _meta: { seq_id: id, event_id: `e${id}`, turn_id: 't' },
});
const encode = (...events: object[]): string =>
  Buffer.from(events.map((event) => JSON.stringify({ event })).join('\n')).toString('base64');

const textsOf = (reader: AnswerReader, after?: number) =>
  reader
    .getChanges(after)
    .parts.map((part) =>
      part.type === 'text' ? part.text : part.type === 'tool-invocation' && part.state,
    );

test('a growing answer is read piece by piece, with only its changes', () => {
  const reader = new AnswerReader();
  const stages = [
    [say(1, 'Grüße')],
    [say(1, 'Grüße aus 東京'), call(2, 'in_progress')],
    [say(1, 'Grüße aus 東京'), call(2, 'in_progress'), call(3, 'completed'), say(4, 'Do')],
    [say(1, 'Grüße aus 東京'), call(2, 'in_progress'), call(3, 'completed'), say(4, 'Done')],
  ];
  const changes = stages.map((events, index) => {
    const text = encode(...events);
    // The service leaves out what is known, or not.
    const offset = index === 2 ? 0 : reader.knownLength;
    expect(reader.read({ text: text.slice(offset), offset, revision: index + 1 })).toBe(true);
    return textsOf(reader, index);
  });
  expect(changes).toEqual([['Grüße'], ['Grüße aus 東京', 'running'], ['success', 'Do'], ['Done']]);
  expect(reader.getChanges(4)).toMatchObject({ parts: [], partIds: { length: 3 } });

  // A slower reading of the same message changes nothing.
  expect(reader.read({ text: encode(say(1, 'Grüße')), revision: 1 })).toBe(true);
  expect(textsOf(reader)).toEqual(['Grüße aus 東京', 'success', 'Done']);
});

test('an answer that was replaced is not continued', () => {
  const reader = new AnswerReader();
  reader.read({ text: encode(say(1, 'One'), say(2, 'Two')), revision: 1 });
  expect(reader.read({ text: encode(say(7, 'Other')), revision: 2 })).toBe(false);
  expect(new AnswerReader().read({ text: '', offset: 8, revision: 2 })).toBe(false);
});

test('an answer says why it has failed, although the question is not in its log', () => {
  const reader = new AnswerReader();
  reader.read({ text: encode(call(1, 'in_progress'), fail(2)), revision: 1 });
  expect(textsOf(reader)).toEqual(['unknown']);
  expect(reader.getChanges().error).toMatchObject({ message: 'interrupted' });
});
