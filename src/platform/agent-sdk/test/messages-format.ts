import { messagesRequestSchema } from '#shared/model-api/messages.ts';
import { findRequestFaults } from '#shared/model-api/request-rules.ts';
import {
  type Answer,
  type AnswerContext,
  type AnswerEvents,
  type Quirks,
  argumentsOf,
  wordsOf,
} from './scripted-answer.ts';

export function findMessagesFaults(body: unknown, { like }: Quirks): string[] {
  const { data, error } = messagesRequestSchema.safeParse(body);
  const faults = data ? findRequestFaults(data) : [error.message];
  return like === 'Kimi' ? faults.filter((fault) => !fault.startsWith('tool_use.id')) : faults;
}

export function messagesEvents(answer: Answer, context: AnswerContext): AnswerEvents {
  const usage = { input_tokens: context.inputTokens, output_tokens: 5 };
  const id = `msg-${context.number}`;
  const message = { id, type: 'message', role: 'assistant', model: 'served', content: [], usage };
  const blocks = blocksOf(answer, context).flatMap(({ start, deltas }, index) => [
    { type: 'content_block_start', index, content_block: start },
    ...deltas.map((delta) => ({ type: 'content_block_delta', index, delta })),
    { type: 'content_block_stop', index },
  ]);
  const stopReason = answer.stopReason ?? (answer.calls ? 'tool_use' : 'end_turn');
  return {
    content: [
      { type: 'message_start', message: { ...message, stop_reason: null } },
      ...blocks.slice(0, -1),
    ],
    end: [
      ...blocks.slice(-1),
      { type: 'message_delta', delta: { stop_reason: stopReason } },
      { type: 'message_stop' },
    ],
    error: { type: 'error', error: answer.streamError },
  };
}

function blocksOf(
  answer: Answer,
  { number, quirks }: AnswerContext,
): { start: object; deltas: object[] }[] {
  const blocks: { start: object; deltas: object[] }[] = [];
  if (answer.thinking) {
    blocks.push({
      start: { type: 'thinking', thinking: '' },
      deltas: [
        { type: 'thinking_delta', thinking: answer.thinking },
        { type: 'signature_delta', signature: 'signed' },
      ],
    });
  }
  if (answer.text) {
    blocks.push({
      start: { type: 'text', text: '' },
      deltas: wordsOf(answer.text).map((text) => ({ type: 'text_delta', text })),
    });
  }
  for (const [index, { name, input }] of (answer.calls ?? []).entries()) {
    const id = quirks.like === 'Kimi' ? `functions.${name}:${number}` : `call-${number}-${index}`;
    blocks.push({
      start: {
        type: 'tool_use',
        id: quirks.repeatsCallId ? 'call_0' : id,
        name,
        ...(quirks.like !== 'llama.cpp' && { input: {} }),
      },
      deltas: [{ type: 'input_json_delta', partial_json: argumentsOf(input) }],
    });
  }
  return blocks;
}
