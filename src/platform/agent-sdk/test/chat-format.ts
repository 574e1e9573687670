import * as z from 'zod';
import {
  type Answer,
  type AnswerContext,
  type AnswerEvents,
  type Quirks,
  halvesOf,
  wordsOf,
} from './scripted-answer.ts';

const toolName = z.string().regex(/^[\w-]{1,64}$/);
const callId = z.string().min(1).max(40);

const userPart = z.discriminatedUnion('type', [
  z.strictObject({ type: z.literal('text'), text: z.string().min(1) }),
  z.strictObject({ type: z.literal('image_url'), image_url: z.strictObject({ url: z.url() }) }),
]);

const call = z.strictObject({
  id: callId,
  type: z.literal('function'),
  function: z.strictObject({ name: toolName, arguments: z.string() }),
});

const message = z.discriminatedUnion('role', [
  z.strictObject({ role: z.literal('system'), content: z.string() }),
  z.strictObject({ role: z.literal('user'), content: z.string().min(1).or(z.array(userPart)) }),
  z.strictObject({
    role: z.literal('assistant'),
    content: z.string().min(1).nullable(),
    tool_calls: z.array(call).min(1).optional(),
    reasoning: z.string().optional(),
    reasoning_content: z.string().optional(),
  }),
  z.strictObject({ role: z.literal('tool'), tool_call_id: callId, content: z.string().min(1) }),
]);

const tool = z.strictObject({
  type: z.literal('function'),
  function: z.strictObject({
    name: toolName,
    description: z.string().optional(),
    parameters: z.looseObject({ type: z.literal('object') }),
  }),
});

const requestSchema = z.strictObject({
  model: z.string(),
  messages: z.array(message).min(1),
  tools: z.array(tool).min(1).optional(),
  tool_choice: z.enum(['auto', 'none']).optional(),
  max_tokens: z.int().positive().optional(),
  max_completion_tokens: z.int().positive().optional(),
  reasoning_effort: z.enum(['low', 'medium', 'high']).optional(),
  stream: z.literal(true),
  stream_options: z.strictObject({ include_usage: z.boolean() }).optional(),
});

export function findChatFaults(body: unknown, quirks: Quirks): string[] {
  const { data, error } = requestSchema.safeParse(body);
  if (!data) return [z.prettifyError(error)];
  const { reasoningField = 'reasoning_content', rejectedFields = [] } = quirks;
  const faults = rejectedFields
    .filter((field) => [data, ...data.messages].some((record) => field in record))
    .map((field) => `Unsupported parameter: '${field}' is not supported with this model.`);
  const open: string[] = [];
  for (const [index, sent] of data.messages.entries()) {
    if (sent.role === 'tool') {
      if (open.shift() !== sent.tool_call_id) faults.push(`message ${index} answers no call`);
      continue;
    }
    if (open.splice(0).length > 0) faults.push(`message ${index} follows calls without results`);
    if (sent.role !== 'assistant' || !sent.tool_calls) continue;
    open.push(...sent.tool_calls.map(({ id }) => id));
    if (new Set(open).size < open.length) faults.push(`message ${index} repeats a call id`);
    if (quirks.wantsReasoningBack && sent[reasoningField] === undefined) {
      faults.push(`${reasoningField} is missing in assistant tool call message at index ${index}`);
    }
  }
  if (quirks.like === 'Mistral') faults.push(...findMistralFaults(data.messages));
  if (data.messages.at(-1)?.role === 'assistant') faults.push('the last message is an answer');
  return faults;
}

function findMistralFaults(messages: z.infer<typeof message>[]): string[] {
  const ids = messages.flatMap((sent) => ('tool_calls' in sent ? (sent.tool_calls ?? []) : []));
  const badId = ids.find(({ id }) => !/^[a-zA-Z0-9]{9}$/.test(id))?.id;
  const isBadOrder = messages.some(
    ({ role }, index) => role === 'user' && messages[index - 1]?.role === 'tool',
  );
  if (isBadOrder) return ["Unexpected role 'user' after role 'tool'"];
  if (badId === undefined) return [];
  return [`Tool call id was ${badId} but must be a-z, A-Z, 0-9, with a length of 9.`];
}

const finishReasons: Record<string, string> = { max_tokens: 'length', refusal: 'content_filter' };

export function chatEvents(answer: Answer, context: AnswerContext): AnswerEvents {
  const { omitsFinishReason, omitsUsage } = context.quirks;
  const chunk = (choices: object[]): object => ({ id: `chat-${context.number}`, choices });
  const deltas = [
    { role: 'assistant', content: '' },
    ...reasoningDeltas(answer, context.quirks),
    ...wordsOf(answer.text).map((content) => ({ content })),
    ...callDeltas(answer, context).map((delta) => ({ tool_calls: [delta] })),
  ];
  const reason =
    answer.finishReason ??
    finishReasons[answer.stopReason ?? ''] ??
    (answer.calls ? 'tool_calls' : 'stop');
  const usage = { prompt_tokens: context.inputTokens, completion_tokens: 5 };
  return {
    content: deltas.map((delta) => chunk([{ index: 0, delta, finish_reason: null }])),
    end: [
      ...(omitsFinishReason ? [] : [chunk([{ index: 0, delta: {}, finish_reason: reason }])]),
      ...(omitsUsage ? [] : [{ ...chunk([]), usage }]),
      '[DONE]',
    ],
    error: { error: answer.streamError },
  };
}

function reasoningDeltas({ thinking }: Answer, quirks: Quirks): object[] {
  const { like, thinksInText, reasoningField = 'reasoning_content' } = quirks;
  if (thinksInText && thinking) {
    return wordsOf(`<think> ${thinking} </think>\n\n`).map((content) => ({ content }));
  }
  return wordsOf(thinking).map((text) =>
    like === 'Mistral'
      ? { content: [{ type: 'thinking', thinking: [{ type: 'text', text }] }] }
      : { [reasoningField]: text },
  );
}

function callDeltas({ calls = [] }: Answer, { number, quirks }: AnswerContext): object[] {
  return calls.flatMap(({ name, input }, position) => {
    const index = quirks.repeatsCallId ? 0 : position;
    const id = quirks.repeatsCallId ? 'call_0' : `call.${number}:${position}`;
    const place = quirks.omitsCallIndex ? {} : { index };
    const [start, rest] = halvesOf(input);
    return [
      { ...place, ...(!quirks.omitsCallId && { id }), function: { name, arguments: start } },
      { ...place, function: { arguments: rest } },
    ];
  });
}
