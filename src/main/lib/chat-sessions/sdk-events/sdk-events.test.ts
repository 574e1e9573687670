import { expect, test } from 'vitest';
import { MessagePartProjectionAccumulator } from '#shared/messages/message-accumulator.ts';
import { nothingToCompact } from '#platform/agent-sdk/turn-result.ts';
import type { MessagePatch } from '#shared/messages/message-patch.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { type SessionEvent, sessionEventSchema } from '#shared/messages/session-events.ts';
import { type MessageStreamEvent, messageStreamEventSchema } from '#shared/model-api/messages.ts';
import type { SdkMessage, SdkResultMessage } from '#shared/model-api/sdk-messages.ts';
import { persistSdkToolImages } from '../media/tool-images.ts';
import { recordedTurn } from './test/recorded-turn.ts';
import { SdkMessageToSessionEventAdapter } from './sdk-message-adapter.ts';

const adapterOptions = { compactionOutcomesV2: true, emitSdkMessageUuid: true };

const store = { persist: async () => ({ path: '/uploads/a.png', fileName: 'a.png' }) };

async function toEvents(messages: readonly SdkMessage[]): Promise<readonly SessionEvent[]> {
  const adapter = new SdkMessageToSessionEventAdapter(adapterOptions);
  const events = messages.flatMap((message) => adapter.convert(message));
  return persistSdkToolImages(events, 'chat', store);
}

/** Rebuilds a message from its patches alone. */
class Mirror {
  parts: MessagePart[] = [];
  text = '';
  metadata = {};

  apply(patch: MessagePatch | null): void {
    for (const operation of patch?.operations ?? []) {
      if (operation.type === 'replace-parts') this.parts = [...operation.parts];
      if (operation.type === 'append-parts') this.parts.push(...operation.parts);
      if (operation.type === 'upsert-part') this.parts[operation.index] = operation.part;
      if (operation.type === 'set-current-text') this.text = operation.currentTextAcc;
      if (operation.type === 'merge-metadata') {
        this.metadata = { ...this.metadata, ...operation.messageMetadata };
      }
    }
  }
}

test('an answer appears once when its "message_start" is missing or lacks "stop_reason"', async () => {
  const isStart = (message: SdkMessage): boolean =>
    message.type === 'stream_event' && message.event.type === 'message_start';
  const accumulator = new MessagePartProjectionAccumulator();
  for (const event of await toEvents(recordedTurn.filter((message) => !isStart(message)))) {
    accumulator.apply(event);
  }
  const texts = accumulator
    .getPartsSnapshot()
    .flatMap((part) => (part.type === 'text' ? [part.text] : []));
  expect(texts.join().match(/I read the file/g)).toHaveLength(1);

  const message = {
    id: 'm',
    type: 'message',
    role: 'assistant',
    model: 'm',
    content: [],
    usage: {},
  };
  expect(messageStreamEventSchema.safeParse({ type: 'message_start', message }).success).toBe(true);
});

test('a call is shown with the input that the tool gets', () => {
  const adapter = new SdkMessageToSessionEventAdapter();
  const call = { type: 'tool_use' as const, id: 't1', name: 'Read' };
  const stream = (event: MessageStreamEvent) =>
    adapter.convert({ type: 'stream_event', parent_tool_use_id: null, event });
  const delta = { type: 'input_json_delta' as const, partial_json: '{"path": "/a.txt"}' };
  stream({ type: 'content_block_start', index: 0, content_block: { ...call, input: {} } });
  stream({ type: 'content_block_delta', index: 0, delta });
  stream({ type: 'content_block_stop', index: 0 });
  const complete = (input: Record<string, unknown>) =>
    adapter.convert({
      type: 'assistant',
      parent_tool_use_id: null,
      message: { role: 'assistant', content: [{ ...call, input }] },
    } as SdkMessage);
  expect(complete({ path: '/a.txt' })).toEqual([]);
  expect(complete({ file_path: '/a.txt' })).toEqual([
    expect.objectContaining({ toolCallId: 't1', input: { file_path: '/a.txt' } }),
  ]);
});

test('a recorded turn becomes the parts of a message', async () => {
  const accumulator = new MessagePartProjectionAccumulator();
  for (const event of await toEvents(recordedTurn)) accumulator.apply(event);

  const tool = (toolName: string, toolCallId: string, fields: object): object => ({
    type: `tool-${toolName}`,
    toolName,
    toolCallId,
    state: 'output-available',
    ...fields,
  });
  const output = { completed: true };
  const parentToolUseId = 't3';
  expect(accumulator.getPartsSnapshot()).toEqual([
    tool('Thinking', 'm1-0', {
      input: { text: 'Let me look.' },
      output: { completed: true, durationMs: expect.any(Number) },
    }),
    { type: 'text', id: 'm1-1', text: 'I read the file.' },
    tool('Read', 't1', {
      input: { file_path: '/a.png' },
      output: [{ type: 'text', text: 'Image of 1 x 1 pixels' }],
      imagePaths: [{ path: '/uploads/a.png', mediaType: 'image/png' }],
    }),
    tool('Bash', 't2', {
      input: { command: 'false' },
      state: 'output-error',
      errorText: 'Exit code 1',
    }),
    tool('Agent', 't3', { input: { prompt: 'Count the lines' }, output: 'Seven lines.' }),
    tool('TaskText', 't3:s1-0', { parentToolUseId, input: { text: 'Counting.' }, output }),
    tool('Bash', 't3:t1', {
      parentToolUseId,
      input: { command: 'wc -l /a' },
      output: { stdout: '7 /a', exitCode: 0 },
    }),
    tool('TaskText', 't3:s2-0', { parentToolUseId, input: { text: 'Seven lines.' }, output }),
    { type: 'text', id: 'm3-0', text: 'It has seven' },
    expect.objectContaining({
      type: 'api-error',
      errorCode: 10605,
      failureKind: 'server-overloaded',
    }),
  ]);
  expect(accumulator.getMetadata()).toEqual({
    sdkMessageUuid: 'uuid-m3',
    sdkMessageUuids: ['uuid-m1', 'uuid-m2', 'uuid-m3'],
  });
});

test('a reader of patches and a late reader see the same message', async () => {
  const accumulator = new MessagePartProjectionAccumulator();
  const mirror = new Mirror();
  const events = await toEvents(recordedTurn);
  const late: MessagePartProjectionAccumulator[] = [];
  for (const event of events) {
    // Pages validate events against this schema.
    expect(sessionEventSchema.parse(event)).toEqual(event);
    mirror.apply(accumulator.applyWithPatch(event));
    for (const follower of late) follower.apply(event);
    expect(mirror.parts).toEqual(accumulator.getPartsSnapshot());
    expect(mirror.text).toBe(accumulator.getCurrentTextAcc());
    late.push(
      new MessagePartProjectionAccumulator({
        type: 'message-parts-snapshot',
        parts: accumulator.getPartsSnapshot(),
        currentTextAcc: accumulator.getCurrentTextAcc(),
        messageMetadata: accumulator.getMetadata(),
      }),
    );
  }
  expect(mirror.metadata).toEqual(accumulator.getMetadata());
  for (const follower of late) {
    expect(follower.getPartsSnapshot()).toEqual(accumulator.getPartsSnapshot());
  }
});

test('an answer that was not streamed is shown, one that was is not shown twice', async () => {
  const whole = recordedTurn.filter((message) => message.type !== 'stream_event');
  const texts = (events: readonly SessionEvent[]): string =>
    events.map((event) => (event.type === 'text-delta' ? event.delta : '')).join('');
  expect(texts(await toEvents(whole))).toBe('I read the file.It has seven');
  expect(texts(await toEvents([...recordedTurn, ...whole.slice(0, 1)]))).toBe(
    'I read the file.It has sevenI read the file.',
  );
});

test('sound and binary files in a tool result stay out of the message', () => {
  const data = 'QUJD'.repeat(1000);
  const content = [
    { type: 'text', text: 'The report' },
    { type: 'audio', mimeType: 'audio/wav', data },
    { type: 'resource', resource: { uri: 'file:///report.pdf', blob: data } },
  ];
  const result = { type: 'tool_result', tool_use_id: 't', content: 'The report' } as const;
  const [event] = new SdkMessageToSessionEventAdapter(adapterOptions).convert({
    type: 'user',
    parent_tool_use_id: null,
    message: { role: 'user', content: [result] },
    tool_use_result: { content },
  });
  expect(event).toMatchObject({ output: { content: [{ text: 'The report' }, {}, {}] } });
  expect(JSON.stringify(event)).toContain('file:///report.pdf');
  expect(JSON.stringify(event)).not.toContain(data);
});

test('a manual compaction reports when there is nothing to compact', () => {
  const events = new SdkMessageToSessionEventAdapter(adapterOptions).convert({
    type: 'result',
    duration_ms: 1,
    ...nothingToCompact,
  });
  expect(events).toMatchObject([
    { type: 'context-compact-result', status: 'noop' },
    { type: 'text-start' },
    { type: 'text-delta', delta: 'There is nothing to compact yet.' },
    { type: 'text-end' },
    { type: 'finish' },
  ]);
});

test('a compaction ends with its turn, however that ends', () => {
  const start: SdkMessage = {
    type: 'system',
    subtype: 'compaction',
    compaction_id: 'c',
    status: 'in-progress',
  };
  const result = (fields: Partial<SdkResultMessage>): SdkResultMessage => ({
    type: 'result',
    subtype: 'success',
    is_error: false,
    duration_ms: 1,
    num_turns: 1,
    ...fields,
  });
  const endings: [(adapter: SdkMessageToSessionEventAdapter) => SessionEvent[], ...object[]][] = [
    [
      (adapter) => adapter.convert(result({})),
      { status: 'completed' },
      { type: 'context-compact-result', status: 'success' },
      { type: 'finish' },
    ],
    [
      (adapter) => adapter.convert(result({ is_error: true, terminal_reason: 'interrupted' })),
      { status: 'cancelled' },
      { type: 'finish' },
    ],
    [
      (adapter) => adapter.convert(result({ is_error: true, terminal_reason: 'timeout' })),
      { status: 'failed' },
      { type: 'context-compact-result', status: 'failure' },
      { type: 'api-error', failureKind: 'timeout' },
      { type: 'finish' },
    ],
    [(adapter) => adapter.finish(), { status: 'cancelled' }, { type: 'finish' }],
    [
      (adapter) => adapter.settleInterruptedCompaction('failed'),
      { status: 'failed' },
      { type: 'api-error', failureReason: 'compaction-failed' },
    ],
  ];
  for (const [end, ...events] of endings) {
    const adapter = new SdkMessageToSessionEventAdapter(adapterOptions);
    adapter.convert(start);
    expect(end(adapter)).toMatchObject(events);
    expect(adapter.finish()).toEqual([{ type: 'finish' }]);
  }
});
