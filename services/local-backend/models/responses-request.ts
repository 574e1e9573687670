import * as z from 'zod';
import { isRecord, parseJson } from '#shared/json.ts';
import type { MessagesRequest, ModelMessage } from '#shared/model-api/messages.ts';

/** Codex puts this before the result of a tool. */
const codexHeading = /^Wall time: [\d.]+ seconds\nOutput:\n/;

const contentSchema = z.union([
  z.string(),
  z.array(z.looseObject({ text: z.string().optional() })),
]);

const itemSchema = z.looseObject({
  type: z.string().default('message'),
  role: z.string().optional(),
  content: contentSchema.nullish(),
  call_id: z.string().default(''),
  name: z.string().default(''),
  namespace: z.string().nullish(),
  arguments: z.string().default('{}'),
  output: contentSchema.optional(),
});

const toolSchema = z.looseObject({
  type: z.string(),
  name: z.string().default(''),
  description: z.string().optional(),
  parameters: z.record(z.string(), z.unknown()).default({}),
});

/** The body of POST /v1/responses, as far as the gateway reads it. */
export const responsesRequestSchema = z.looseObject({
  model: z.string(),
  instructions: z.string().nullish(),
  input: z.union([z.string(), z.array(itemSchema)]),
  /** A tool of the type "namespace" groups the functions of one MCP server. */
  tools: z.array(toolSchema.extend({ tools: z.array(toolSchema).optional() })).default([]),
  max_output_tokens: z.int().positive().default(32_000),
  stream: z.boolean().optional(),
});

export type ResponsesRequest = z.output<typeof responsesRequestSchema>;
type Item = z.output<typeof itemSchema>;

/** Lists the request's functions, each with the single name that the Messages format knows it by. */
export function listFunctions({ tools }: ResponsesRequest) {
  return tools
    .flatMap((tool) => {
      const namespace = tool.tools && tool.name;
      return (tool.tools ?? [tool]).map((member) => ({ ...member, namespace }));
    })
    .filter(({ type }) => type === 'function')
    .map((tool) => ({ ...tool, flatName: flatNameOf(tool) }));
}

/** Translates the request into the format that the practice model reads. Images and reasoning are left out. */
export function toMessagesRequest(request: ResponsesRequest): MessagesRequest {
  const { model, instructions, input, max_output_tokens: max_tokens, stream } = request;
  const items =
    typeof input === 'string' ? [itemSchema.parse({ role: 'user', content: input })] : input;
  const rules = items.filter(({ role }) => role === 'system' || role === 'developer');
  return {
    model,
    max_tokens,
    stream,
    system: [instructions, ...rules.map(({ content }) => textOf(content))]
      .filter(Boolean)
      .join('\n\n'),
    messages: items.flatMap(toMessages),
    tools: listFunctions(request).map(({ flatName, description, parameters }) => ({
      name: flatName,
      description,
      input_schema: parameters,
    })),
  };
}

function toMessages(item: Item): ModelMessage[] {
  const { type, role, call_id: id } = item;
  if (type === 'function_call') {
    const parsed = parseJson(item.arguments);
    const input = isRecord(parsed) ? parsed : {};
    return [
      { role: 'assistant', content: [{ type: 'tool_use', id, name: flatNameOf(item), input }] },
    ];
  }
  if (type === 'function_call_output') {
    const content = textOf(item.output).replace(codexHeading, '');
    // This format does not say whether a tool has failed.
    const isDenied = content.startsWith('[interaction.');
    const result = { type: 'tool_result', tool_use_id: id, content, is_error: isDenied } as const;
    return [{ role: 'user', content: [result] }];
  }
  const isSpoken = type === 'message' && (role === 'user' || role === 'assistant');
  return isSpoken ? [{ role, content: textOf(item.content) }] : [];
}

function flatNameOf({ namespace, name }: { namespace?: string | null; name: string }): string {
  return namespace ? `${namespace.replace(/(?<!_)_+$/, '')}__${name}` : name;
}

function textOf(content: Item['content']): string {
  if (typeof content === 'string') return content;
  return content?.flatMap(({ text }) => text ?? []).join('\n') ?? '';
}
