import { expect, test } from 'vitest';
import { MessagePartProjectionAccumulator } from './message-accumulator.ts';
import type { SessionEvent } from './session-events.ts';

function follow(events: readonly SessionEvent[]): MessagePartProjectionAccumulator {
  const accumulator = new MessagePartProjectionAccumulator();
  for (const event of events) accumulator.apply(event);
  return accumulator;
}

test('blank text makes no part and begins the next text', () => {
  const accumulator = follow([
    { type: 'text-delta', id: '1', delta: 'One' },
    { type: 'text-end', id: '1' },
  ]);
  const blank = accumulator.applyWithPatch({ type: 'text-delta', id: '2', delta: '\n' });
  expect(blank).toEqual({ operations: [{ type: 'set-current-text', currentTextAcc: '\n' }] });
  expect(accumulator.applyWithPatch({ type: 'text-end', id: '2' })).toBeNull();
  expect(accumulator.getProjectedPartsSnapshot()).toHaveLength(1);
  accumulator.apply({ type: 'text-delta', id: '3', delta: 'Two' });
  expect(accumulator.getProjectedPartsSnapshot()[1]).toEqual({
    type: 'text',
    id: '3',
    text: '\nTwo',
  });
});

test('a patch holds no more than what changed', () => {
  const accumulator = follow([
    { type: 'tool-input-start', toolCallId: 'a', toolName: 'Read', parentToolUseId: null },
  ]);
  const operations = (event: SessionEvent) => accumulator.applyWithPatch(event)?.operations;
  expect(
    operations({
      type: 'tool-input-start',
      toolCallId: 'b',
      toolName: 'Bash',
      parentToolUseId: null,
    }),
  ).toEqual([{ type: 'append-parts', parts: [expect.objectContaining({ toolCallId: 'b' })] }]);
  expect(operations({ type: 'tool-output-available', toolCallId: 'a', output: 1 })).toEqual([
    {
      type: 'upsert-part',
      index: 0,
      toolCallId: 'a',
      part: expect.objectContaining({ output: 1 }),
    },
  ]);
  expect(operations({ type: 'permission-result', toolUseId: 'x', approved: true })).toBeUndefined();
  expect(operations({ type: 'message-metadata', messageMetadata: { traceId: 't' } })).toEqual([
    { type: 'merge-metadata', messageMetadata: { traceId: 't' } },
  ]);
});

test('a call without a result is over when the message is', () => {
  const call = { toolName: 'Bash', parentToolUseId: null };
  const accumulator = follow([
    { type: 'tool-input-start', toolCallId: 'a', ...call },
    { type: 'tool-output-available', toolCallId: 'a', output: 1 },
    { type: 'tool-input-available', toolCallId: 'b', input: {}, ...call },
    { type: 'finish' },
  ]);
  expect(accumulator.getPartsSnapshot()).toMatchObject([
    { state: 'output-available' },
    { state: 'call', input: {} },
  ]);
});

test('a new compaction takes the place of a finished one, and says why it failed', () => {
  const accumulator = follow([
    { type: 'system-Compact', toolCallId: 'c1', state: 'input-streaming' },
    {
      type: 'context-compaction-updated',
      compactionId: 'c1',
      status: 'completed',
      summary: [{ type: 'text', text: 'Short' }],
    },
  ]);
  expect(accumulator.getPartsSnapshot()).toMatchObject([
    { state: 'output-available', compaction: { summary: [{ content: { text: 'Short' } }] } },
  ]);
  const start: SessionEvent = {
    type: 'system-Compact',
    toolCallId: 'c2',
    state: 'input-streaming',
  };
  expect(accumulator.applyWithPatch(start)?.operations).toMatchObject([
    { type: 'upsert-part', index: 0, toolCallId: 'c2' },
  ]);
  const update = { type: 'context-compaction-updated', compactionId: 'c2' } as const;
  accumulator.apply({ ...update, status: 'failed', errorText: 'No' });
  expect(accumulator.getPartsSnapshot()).toMatchObject([
    { state: 'output-error', errorText: 'No' },
  ]);
  accumulator.apply({ ...update, status: 'in-progress', errorText: null });
  expect(accumulator.getPartsSnapshot()[0]).not.toHaveProperty('errorText');
});
