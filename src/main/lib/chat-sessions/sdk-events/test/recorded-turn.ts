import type { ContentBlock, MessageStreamEvent } from '#shared/model-api/messages.ts';
import type { SdkMessage } from '#shared/model-api/sdk-messages.ts';

type Delta = Extract<MessageStreamEvent, { type: 'content_block_delta' }>['delta'];

/** Returns one model response as the agent SDK reports it: as stream events, then as a complete message. */
function answer(
  id: string,
  parent_tool_use_id: string | null,
  blocks: [opening: ContentBlock, whole: ContentBlock, ...deltas: Delta[]][],
): SdkMessage[] {
  const event = (event: MessageStreamEvent): SdkMessage => ({
    type: 'stream_event',
    event,
    parent_tool_use_id,
  });
  const shell = {
    id,
    type: 'message' as const,
    role: 'assistant' as const,
    model: 'practice',
    content: [],
    stop_reason: null,
    usage: {},
  };
  return [
    event({ type: 'message_start', message: shell }),
    ...blocks.flatMap(([content_block, , ...deltas], index) => [
      event({ type: 'content_block_start', index, content_block }),
      ...deltas.map((delta) => event({ type: 'content_block_delta', index, delta })),
      event({ type: 'content_block_stop', index }),
    ]),
    event({ type: 'message_stop' }),
    {
      type: 'assistant',
      uuid: `uuid-${id}`,
      parent_tool_use_id,
      message: { role: 'assistant', content: blocks.map(([, whole]) => whole) },
    },
  ];
}

function text(...pieces: string[]): [ContentBlock, ContentBlock, ...Delta[]] {
  return [
    { type: 'text', text: '' },
    { type: 'text', text: pieces.join('') },
    ...pieces.map((piece): Delta => ({ type: 'text_delta', text: piece })),
  ];
}

function thinking(...pieces: string[]): [ContentBlock, ContentBlock, ...Delta[]] {
  return [
    { type: 'thinking', thinking: '' },
    { type: 'thinking', thinking: pieces.join('') },
    ...pieces.map((piece): Delta => ({ type: 'thinking_delta', thinking: piece })),
  ];
}

function call(id: string, name: string, input: object): [ContentBlock, ContentBlock, ...Delta[]] {
  const json = JSON.stringify(input);
  const halves = [json.slice(0, 5), json.slice(5)];
  return [
    { type: 'tool_use', id, name, input: {} },
    { type: 'tool_use', id, name, input: { ...input } },
    ...halves.map((half): Delta => ({ type: 'input_json_delta', partial_json: half })),
  ];
}

function result(
  tool_use_id: string,
  content: Extract<ContentBlock, { type: 'tool_result' }>['content'],
  fields: { parent?: string; is_error?: true; detail?: unknown } = {},
): SdkMessage {
  const { parent = null, is_error, detail } = fields;
  const block: ContentBlock = {
    type: 'tool_result',
    tool_use_id,
    content,
    ...(is_error && { is_error }),
  };
  return {
    type: 'user',
    parent_tool_use_id: parent,
    message: { role: 'user', content: [block] },
    ...(detail !== undefined && { tool_use_result: detail }),
  };
}

/** A turn with thinking, text, two tool calls (one fails), a sub-agent that uses a tool, and a final error. */
export const recordedTurn: SdkMessage[] = [
  ...answer('m1', null, [
    thinking('Let me ', 'look.'),
    text('I read ', 'the file.'),
    call('t1', 'Read', { file_path: '/a.png' }),
    call('t2', 'Bash', { command: 'false' }),
  ]),
  result('t1', [
    { type: 'text', text: 'Image of 1 x 1 pixels' },
    { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'QUJD' } },
  ]),
  result('t2', 'Exit code 1', { is_error: true, detail: 'Exit code 1' }),
  ...answer('m2', null, [call('t3', 'Agent', { prompt: 'Count the lines' })]),
  ...answer('s1', 't3', [text('Counting.'), call('t1', 'Bash', { command: 'wc -l /a' })]),
  result('t1', '7 /a', { parent: 't3', detail: { stdout: '7 /a', exitCode: 0 } }),
  ...answer('s2', 't3', [text('Seven lines.')]),
  result('t3', 'Seven lines.'),
  ...answer('m3', null, [text('It has ', 'seven')]),
  {
    type: 'result',
    subtype: 'error',
    is_error: true,
    duration_ms: 1,
    num_turns: 3,
    terminal_reason: 'server-overloaded',
    errors: ['Overloaded'],
  },
];
