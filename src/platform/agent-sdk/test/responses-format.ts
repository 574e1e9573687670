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
const callId = z.string().min(1).max(64);

const part = z.discriminatedUnion('type', [
  z.strictObject({ type: z.enum(['input_text', 'output_text']), text: z.string().min(1) }),
  z.strictObject({ type: z.literal('input_image'), image_url: z.url() }),
]);

const item = z.union([
  z.strictObject({
    type: z.literal('message').optional(),
    role: z.enum(['system', 'developer', 'user', 'assistant']),
    content: z.string().min(1).or(z.array(part).min(1)),
  }),
  z.strictObject({
    type: z.literal('reasoning'),
    id: z.string(),
    encrypted_content: z.string(),
    summary: z.array(z.unknown()),
  }),
  z.strictObject({
    type: z.literal('function_call'),
    call_id: callId,
    name: toolName,
    arguments: z.string(),
  }),
  z.strictObject({ type: z.literal('function_call_output'), call_id: callId, output: z.string() }),
]);

const tool = z.strictObject({
  type: z.literal('function'),
  name: toolName,
  description: z.string().optional(),
  parameters: z.looseObject({ type: z.literal('object') }),
  strict: z.literal(false),
});

const requestSchema = z.strictObject({
  model: z.string(),
  input: z.array(item).min(1),
  tools: z.array(tool).min(1).optional(),
  tool_choice: z.enum(['auto', 'none']).optional(),
  max_output_tokens: z.int().min(16),
  reasoning: z.strictObject({ effort: z.string(), summary: z.string().optional() }).optional(),
  include: z.array(z.literal('reasoning.encrypted_content')).optional(),
  store: z.literal(false),
  stream: z.literal(true),
});

export function findResponsesFaults(body: unknown, quirks: Quirks): string[] {
  if (quirks.client === 'Codex') return [];
  const { data, error } = requestSchema.safeParse(body);
  if (!data) return [z.prettifyError(error)];
  const faults = (quirks.rejectedFields ?? [])
    .filter((field) => field in data)
    .map((field) => `Unsupported parameter: '${field}' is not supported with this model.`);
  const calls = data.input.flatMap((sent) => (sent.type === 'function_call' ? sent.call_id : []));
  const outputs = data.input.flatMap((sent) => ('output' in sent ? sent.call_id : []));
  if (calls.join() !== outputs.join()) faults.push('the outputs do not match the calls');
  const hasReasoning = data.input.some(({ type }) => type === 'reasoning');
  if (quirks.wantsReasoningBack && calls.length > 0 && !hasReasoning) {
    faults.push('a function call was provided without its required item');
  }
  return faults;
}

/** One item of the output: as it opens, the events that fill it, and what its closing event adds. */
interface OutputItem {
  item: { type: string; id: string; [field: string]: unknown };
  deltas: object[];
  done: object;
}

const incompleteReasons: Record<string, string> = {
  max_tokens: 'max_output_tokens',
  refusal: 'content_filter',
};

export function responsesEvents(answer: Answer, context: AnswerContext): AnswerEvents {
  const isLlama = context.quirks.like === 'llama.cpp';
  const response = {
    id: `resp_${context.number}`,
    ...(!isLlama && { created_at: 1, model: 'served' }),
  };
  const output = itemsOf(answer, context.number).flatMap(({ item, deltas, done }, index) => {
    const place = isLlama ? {} : { output_index: index };
    const { id, ...withoutId } = item;
    const hasOnlyCallId = isLlama && item.type === 'function_call';
    const sent = hasOnlyCallId ? withoutId : item;
    const item_id = hasOnlyCallId ? item.call_id : id;
    return [
      { type: 'response.output_item.added', ...place, item: sent },
      ...deltas.map((delta) => ({ ...delta, ...place, item_id })),
      { type: 'response.output_item.done', ...place, item: { ...sent, ...done } },
    ];
  });
  const reason = incompleteReasons[answer.stopReason ?? ''];
  const { inputTokens: input_tokens } = context;
  const usage = { input_tokens, output_tokens: 5, total_tokens: input_tokens + 5 };
  const ending = {
    type: reason ? 'response.incomplete' : 'response.completed',
    response: {
      ...response,
      ...(reason && { incomplete_details: { reason } }),
      ...(!context.quirks.omitsUsage && { usage }),
    },
  };
  return {
    content: [{ type: 'response.created', response }, ...output.slice(0, -1)],
    end: [...output.slice(-1), ending],
    error: { type: 'response.failed', response: { ...response, error: answer.streamError } },
  };
}

function itemsOf({ thinking, text, calls = [] }: Answer, number: number): OutputItem[] {
  const deltasOf = (kind: string, pieces: string[], more = {}): object[] =>
    pieces.map((delta) => ({ type: `response.${kind}.delta`, delta, ...more }));
  const items: OutputItem[] = [];
  if (thinking) {
    items.push({
      item: { type: 'reasoning', id: `rs_${number}` },
      deltas: deltasOf('reasoning_summary_text', wordsOf(thinking), { summary_index: 0 }),
      done: { encrypted_content: `encrypted-${number}` },
    });
  }
  if (text) {
    const deltas = deltasOf('output_text', wordsOf(text));
    const content = [{ type: 'output_text', text, annotations: [] }];
    items.push({
      item: { type: 'message', id: `msg_${number}`, role: 'assistant', content: [] },
      deltas,
      done: { content },
    });
  }
  for (const [position, { name, input }] of calls.entries()) {
    const id = `${number}_${position}`;
    items.push({
      item: { type: 'function_call', id: `fc_${id}`, call_id: `call_${id}`, name, arguments: '' },
      deltas: deltasOf('function_call_arguments', halvesOf(input)),
      done: { arguments: JSON.stringify(input), status: 'completed' },
    });
  }
  return items;
}
