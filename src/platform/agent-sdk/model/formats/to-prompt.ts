import type {
  LanguageModelV3CallOptions,
  LanguageModelV3FilePart,
  LanguageModelV3Message,
  LanguageModelV3ReasoningPart,
  LanguageModelV3TextPart,
  LanguageModelV3ToolCallPart,
  LanguageModelV3ToolResultPart,
  SharedV3ProviderOptions,
} from '@ai-sdk/provider';
import type {
  ContentBlock,
  MessagesRequest,
  ToolResultBlock,
  ToolUseBlock,
} from '#shared/model-api/messages.ts';
import { toBlocks } from '../request.ts';
import { shorten, toWireName } from './tool-names.ts';

type UserPart = LanguageModelV3TextPart | LanguageModelV3FilePart;
type AssistantPart =
  | LanguageModelV3TextPart
  | LanguageModelV3ReasoningPart
  | LanguageModelV3ToolCallPart;

const maxCallIdLength = 40;

/** Translates a Messages request into the call options of the libraries. */
export function toCallOptions(request: MessagesRequest): LanguageModelV3CallOptions {
  const system = textOf(toBlocks(request.system ?? ''));
  const prompt: LanguageModelV3Message[] = system ? [{ role: 'system', content: system }] : [];
  let calls: ToolUseBlock[] = [];
  for (const { role, content } of request.messages) {
    const blocks = toBlocks(content);
    if (role === 'user') prompt.push(...toUserMessages(blocks, calls));
    else prompt.push({ role, content: blocks.flatMap(toAssistantParts) });
    calls = blocks.filter((block) => block.type === 'tool_use');
  }
  return {
    prompt,
    maxOutputTokens: request.max_tokens,
    tools: request.tools?.map(({ name, description, input_schema: schema }) => {
      const { $schema: _dialect, ...inputSchema } = schema;
      return { type: 'function', name: toWireName(name), description, inputSchema };
    }),
    ...(request.tool_choice?.type === 'none' && { toolChoice: { type: 'none' } }),
  };
}

function toAssistantParts(block: ContentBlock): AssistantPart[] {
  if (block.type === 'text') return [{ type: 'text', text: block.text }];
  if (block.type !== 'thinking' && block.type !== 'tool_use') return [];
  const providerOptions = block.provider_data?.metadata as SharedV3ProviderOptions | undefined;
  if (block.type === 'thinking') {
    return [{ type: 'reasoning', text: block.thinking, providerOptions }];
  }
  return [{ type: 'tool-call', ...identify(block), input: block.input, providerOptions }];
}

/** Splits a user message into tool results and the rest. Tool messages hold only text, so their images follow. */
function toUserMessages(blocks: ContentBlock[], calls: ToolUseBlock[]): LanguageModelV3Message[] {
  const results: LanguageModelV3ToolResultPart[] = [];
  const parts: UserPart[] = [];
  for (const block of blocks) {
    if (block.type !== 'tool_result') {
      parts.push(...toUserParts(block));
      continue;
    }
    const call = calls.find(({ id }) => id === block.tool_use_id);
    if (!call) continue;
    const identity = identify(call);
    const files = toBlocks(block.content ?? '').filter(({ type }) => type !== 'text');
    const value = resultText(block, files.length > 0);
    results.push({ type: 'tool-result', ...identity, output: { type: 'text', value } });
    if (files.length === 0) continue;
    const text = `Attachments of the result of ${identity.toolName} (${identity.toolCallId}):`;
    parts.push({ type: 'text', text }, ...files.flatMap(toUserParts));
  }
  return [
    ...(results.length > 0 ? [{ role: 'tool' as const, content: results }] : []),
    ...(parts.length > 0 ? [{ role: 'user' as const, content: joinTexts(parts) }] : []),
  ];
}

function resultText({ content = '', is_error: isError }: ToolResultBlock, hasFiles: boolean) {
  const lines = [textOf(toBlocks(content)), hasFiles ? '[The attachments follow below.]' : ''];
  const text = lines.filter(Boolean).join('\n') || '[No output]';
  // These formats have no error flag.
  return isError ? `Error: ${text}` : text;
}

function toUserParts(block: ContentBlock): UserPart[] {
  if (block.type === 'text') return [{ type: 'text', text: block.text }];
  if (block.type !== 'image' && block.type !== 'document') return [];
  const { source } = block;
  if (source.type === 'text') return [{ type: 'text', text: source.data }];
  if (source.type === 'base64') {
    return [{ type: 'file', mediaType: source.media_type, data: source.data }];
  }
  const mediaType = block.type === 'image' ? 'image/*' : 'application/pdf';
  return [{ type: 'file', mediaType, data: new URL(source.url) }];
}

/** Joins the parts of a text-only message, because servers without vision accept only a plain string. */
function joinTexts(parts: UserPart[]): UserPart[] {
  if (!parts.every((part) => part.type === 'text')) return parts;
  return [{ type: 'text', text: parts.map(({ text }) => text).join('\n\n') }];
}

function identify(call: ToolUseBlock): { toolCallId: string; toolName: string } {
  return {
    toolCallId: call.provider_data?.call_id ?? shorten(call.id, maxCallIdLength),
    toolName: toWireName(call.name),
  };
}

function textOf(blocks: ContentBlock[]): string {
  return blocks.flatMap((block) => (block.type === 'text' ? block.text : [])).join('\n');
}
