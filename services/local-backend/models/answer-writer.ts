import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { delay, untilAborted } from '#shared/async/abort.ts';
import type {
  ContentBlock,
  MessagesRequest,
  MessagesResponse,
  MessageStreamEvent,
} from '#shared/model-api/messages.ts';
import { type Reply, type Call, json } from '../core/call.ts';
import type { ModelAnswer } from './model-answer.ts';
import { modelError } from './model-error.ts';

type Encode = (event: MessageStreamEvent) => string;
type Delta = Extract<MessageStreamEvent, { type: 'content_block_delta' }>['delta'];

/** Holds a content block as it opens, the deltas that fill it, and the complete block. */
interface StreamedBlock {
  opening: ContentBlock;
  deltas: Delta[];
  complete: ContentBlock;
}

export type WireEvent = { type: string; [field: string]: unknown };

/** Translates an answer from the Messages format, in which it is composed, into that of the request. */
export interface AnswerFormat {
  toBody(message: MessagesResponse): object;
  toEvents(event: MessageStreamEvent, message: MessagesResponse): WireEvent[];
}

const messagesFormat: AnswerFormat = { toBody: (message) => message, toEvents: (event) => [event] };
const overloaded = {
  type: 'error',
  error: { type: 'overloaded_error', message: 'Overloaded' },
} as const;

/** Sends the scripted answer, as a stream if the request asks for one. */
export async function writeAnswer(
  answer: ModelAnswer,
  request: MessagesRequest,
  call: Call,
  format = messagesFormat,
): Promise<Reply | undefined> {
  await delay(answer.wait, call.signal);
  if (answer.error) {
    const { status, message, retryAfterSeconds } = answer.error;
    const failure = modelError(status, message);
    if (retryAfterSeconds === undefined) return failure;
    return {
      ...failure,
      headers: { ...failure.headers, 'retry-after': String(retryAfterSeconds) },
    };
  }
  const blocks = toBlocks(answer);
  const message: MessagesResponse = {
    id: `msg_${randomUUID()}`,
    type: 'message',
    role: 'assistant',
    model: request.model,
    content: blocks.map(({ complete }) => complete),
    stop_reason: answer.stopReason ?? (answer.toolCalls.length > 0 ? 'tool_use' : 'end_turn'),
    stop_sequence: null,
    usage: {
      input_tokens: Math.ceil(call.body.length / 4),
      output_tokens: blocks.reduce((sum, { deltas }) => sum + deltas.length, 0),
    },
  };
  const encode: Encode = (event) =>
    format
      .toEvents(event, message)
      .map((sent) => `event: ${sent.type}\ndata: ${JSON.stringify(sent)}\n\n`)
      .join('');
  if (request.stream) return stream(answer, blocks, message, call, encode);
  if (answer.end !== 'complete') return breakOff(answer.end, call, encode);
  return json(format.toBody(message));
}

async function stream(
  answer: ModelAnswer,
  blocks: StreamedBlock[],
  message: MessagesResponse,
  call: Call,
  encode: Encode,
): Promise<undefined> {
  const { response, signal } = call;
  const send = async (event: MessageStreamEvent): Promise<void> => {
    const isTaken = response.write(encode(event));
    if (!isTaken) await once(response, 'drain', { signal });
  };

  response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store' });
  await send({ type: 'message_start', message: { ...message, content: [], stop_reason: null } });
  await send({ type: 'ping' });
  let nextAt = performance.now();
  for (const [index, { opening, deltas }] of blocks.entries()) {
    await send({ type: 'content_block_start', index, content_block: opening });
    for (const delta of deltas) {
      // Timers cannot keep up with a fast model, so deltas that are already due are sent together.
      const early = nextAt - performance.now();
      if (early > 0) await delay(early, signal);
      nextAt += answer.pause;
      call.received?.piecesSentAt.push(performance.timeOrigin + performance.now());
      await send({ type: 'content_block_delta', index, delta });
    }
    if (answer.end !== 'complete' && index === blocks.length - 1) break;
    await send({ type: 'content_block_stop', index });
  }
  if (answer.end !== 'complete') return breakOff(answer.end, call, encode);
  const { stop_reason, usage } = message;
  await send({ type: 'message_delta', delta: { stop_reason }, usage });
  await send({ type: 'message_stop' });
  response.end();
}

async function breakOff(end: 'cut' | 'hang' | 'error', { response, signal }: Call, encode: Encode) {
  if (end === 'error') {
    response.end(encode(overloaded));
    return undefined;
  }
  // Destroying the connection at once would discard the data that is still buffered.
  if (end === 'cut') response.write(': cut here\n\n', () => response.destroy());
  return untilAborted(new Promise<never>(() => {}), signal);
}

function toBlocks(answer: ModelAnswer): StreamedBlock[] {
  const blocks: StreamedBlock[] = [];
  const thinking = toPieces(answer.thinking);
  if (thinking.length > 0) {
    // The thinking is unsigned, so it is never sent to a real model that the user connects later.
    blocks.push({
      opening: { type: 'thinking', thinking: '' },
      deltas: thinking.map((piece) => ({ type: 'thinking_delta', thinking: piece })),
      complete: { type: 'thinking', thinking: thinking.join('') },
    });
  }
  const text = toPieces(answer.text);
  if (text.length > 0) {
    blocks.push({
      opening: { type: 'text', text: '' },
      deltas: text.map((piece) => ({ type: 'text_delta', text: piece })),
      complete: { type: 'text', text: text.join('') },
    });
  }
  for (const { name, input } of answer.toolCalls) {
    const call = { type: 'tool_use', id: `toolu_${randomUUID()}`, name } as const;
    blocks.push({
      opening: { ...call, input: {} },
      deltas: toPieces(JSON.stringify(input)).map((partial_json) => ({
        type: 'input_json_delta',
        partial_json,
      })),
      complete: { ...call, input },
    });
  }
  return blocks;
}

function toPieces(text: string | string[]): string[] {
  return typeof text === 'string' ? (text.match(/[^]{1,24}/gu) ?? []) : text;
}
