import { isRecord, parseJson } from '#shared/json.ts';
import type { ModelMessage } from '#shared/model-api/messages.ts';
import type { ModelApiFormat } from '#shared/model-api/model-api-format.ts';
import { listOf } from '../models/server-fields.ts';
import type {
  AuxiliaryQuery,
  ToolCall,
  UtilityConversation,
  UtilityResponse,
} from './utility-query.ts';

type Body = Record<string, unknown>;
type RequestOptions = Pick<AuxiliaryQuery, 'maxTokens' | 'reasoning' | 'tools'>;

/** Writes requests and reads responses in one model API, without streaming. */
interface MessageFormatStrategy {
  headers?: Record<string, string>;
  buildRequest(conversation: UtilityConversation, options: RequestOptions): Body;
  parseResponse(response: Body): UtilityResponse;
}

const anthropicMessagesStrategy: MessageFormatStrategy = {
  headers: { 'anthropic-version': '2023-06-01' },
  buildRequest: (conversation, { maxTokens, reasoning, tools }) => ({
    max_tokens: maxTokens,
    system: conversation.systemPrompt,
    messages: toAnthropicMessages(conversation),
    thinking: reasoning && { type: 'disabled' },
    tools: unlessEmpty(tools)?.map(({ name, description, inputSchema }) => ({
      name,
      description,
      input_schema: inputSchema,
    })),
  }),
  parseResponse: parseAnthropicResponse,
};

export function toAnthropicMessages({ userPrompt, turns }: UtilityConversation): ModelMessage[] {
  const rounds = turns.flatMap(({ assistantText, toolCalls, toolResults }): ModelMessage[] => [
    {
      role: 'assistant',
      content: [
        ...(assistantText ? [{ type: 'text' as const, text: assistantText }] : []),
        ...toolCalls.map((call) => ({ type: 'tool_use' as const, ...call })),
      ],
    },
    {
      role: 'user',
      content: toolResults.map(({ toolCallId, text, isError }) => ({
        type: 'tool_result',
        tool_use_id: toolCallId,
        content: text,
        is_error: isError,
      })),
    },
  ]);
  return [{ role: 'user', content: userPrompt }, ...rounds];
}

export function parseAnthropicResponse({ content, stop_reason }: Body): UtilityResponse {
  const blocks = recordsOf(content);
  return {
    text: readTexts(blocks, ['text']).join(''),
    toolCalls: blocks.flatMap(({ type, id, name, input }) =>
      type === 'tool_use' ? toToolCall(id, name, input) : [],
    ),
    truncated: stop_reason === 'max_tokens',
  };
}

const openAiChatStrategy: MessageFormatStrategy = {
  buildRequest: (conversation, { maxTokens, reasoning, tools }) => ({
    max_tokens: maxTokens,
    messages: toChatMessages(conversation),
    reasoning_effort: reasoning && 'none',
    tools: unlessEmpty(tools)?.map(({ name, description, inputSchema: parameters }) => ({
      type: 'function',
      function: { name, description, parameters },
    })),
  }),
  parseResponse({ choices }) {
    const [{ message, finish_reason } = {}] = recordsOf(choices);
    const { content, tool_calls } = isRecord(message) ? message : {};
    return {
      text: typeof content === 'string' ? content : '',
      toolCalls: recordsOf(tool_calls).flatMap(({ id, function: call }) =>
        isRecord(call) ? toToolCall(id, call.name, call.arguments) : [],
      ),
      truncated: finish_reason === 'length',
    };
  },
};

function toChatMessages({ systemPrompt, userPrompt, turns }: UtilityConversation): Body[] {
  const rounds = turns.flatMap(({ assistantText, toolCalls, toolResults }) => [
    {
      role: 'assistant',
      content: assistantText || null,
      tool_calls: unlessEmpty(toolCalls)?.map(({ id, name, input }) => ({
        id,
        type: 'function',
        function: { name, arguments: JSON.stringify(input) },
      })),
    },
    ...toolResults.map(({ toolCallId, text }) => ({
      role: 'tool',
      tool_call_id: toolCallId,
      content: text,
    })),
  ]);
  return [
    { role: 'system', content: systemPrompt },
    { role: 'user', content: userPrompt },
    ...rounds,
  ];
}

const openAiResponsesStrategy: MessageFormatStrategy = {
  buildRequest: (conversation, { maxTokens, reasoning, tools }) => ({
    max_output_tokens: maxTokens,
    instructions: conversation.systemPrompt,
    input: inputMessages(conversation),
    store: false,
    reasoning: reasoning && { effort: 'none' },
    tools: unlessEmpty(tools)?.map(({ name, description, inputSchema: parameters }) => ({
      type: 'function',
      name,
      description,
      parameters,
    })),
  }),
  parseResponse({ status, output, output_text: plainText }) {
    const items = recordsOf(output);
    const parts = items.flatMap(({ content }) => recordsOf(content));
    const texts = readTexts(parts, ['output_text', 'text']);
    return {
      text: texts.length === 0 && typeof plainText === 'string' ? plainText : texts.join(''),
      toolCalls: items.flatMap((item) =>
        item.type === 'function_call' ? toToolCall(item.call_id, item.name, item.arguments) : [],
      ),
      truncated: status === 'incomplete',
    };
  },
};

function inputMessages({ userPrompt, turns }: UtilityConversation): Body[] {
  const rounds = turns.flatMap(({ assistantText, toolCalls, toolResults }) => [
    ...(assistantText ? [{ role: 'assistant', content: assistantText }] : []),
    ...toolCalls.map(({ id, name, input }) => ({
      type: 'function_call',
      call_id: id,
      name,
      arguments: JSON.stringify(input),
    })),
    ...toolResults.map(({ toolCallId, text }) => ({
      type: 'function_call_output',
      call_id: toolCallId,
      output: text,
    })),
  ]);
  return [{ role: 'user', content: userPrompt }, ...rounds];
}

export const messageFormatStrategies: Record<ModelApiFormat, MessageFormatStrategy> = {
  anthropic: anthropicMessagesStrategy,
  openai: openAiChatStrategy,
  openai_responses: openAiResponsesStrategy,
};

/** Arguments that are no JSON object become an empty input, which the tool then rejects in its own words. */
function toToolCall(id: unknown, name: unknown, given: unknown): ToolCall[] {
  if (typeof id !== 'string' || typeof name !== 'string') return [];
  const input = typeof given === 'string' ? parseJson(given) : given;
  return [{ id, name, input: isRecord(input) ? input : {} }];
}

function readTexts(parts: Body[], types: unknown[]): string[] {
  return parts.flatMap(({ type, text }) =>
    types.includes(type) && typeof text === 'string' ? text : [],
  );
}

function recordsOf(value: unknown): Body[] {
  return listOf(value).filter(isRecord);
}

/** Servers reject an empty list of tools. */
function unlessEmpty<Item>(items: readonly Item[] | undefined): readonly Item[] | undefined {
  return items?.length ? items : undefined;
}
