import type { ContentBlock, MessagesRequest, ToolResultBlock } from '#shared/model-api/messages.ts';
import type { ModelApiFormat } from '#shared/model-api/model-api-format.ts';
import type { ModelSettings } from '../options.ts';
import { formatOf } from './model-server.ts';
import type { Tool } from '../tools/tool.ts';

/** Holds one message of the conversation. An answer also records the model that wrote it. */
export interface ConversationMessage {
  role: 'user' | 'assistant';
  content: string | ContentBlock[];
  model?: string;
}

type SentMessage = { role: 'user' | 'assistant'; content: ContentBlock[] };

export type ToolDeclaration = Pick<Tool, 'name' | 'description' | 'inputSchema'>;

interface RequestOptions {
  model: ModelSettings;
  system: string | undefined;
  tools: readonly ToolDeclaration[];
  messages: readonly ConversationMessage[];
}

const unseenImage = { type: 'text' as const, text: '[An image that you cannot see.]' };
/** The Messages API accepts no smaller thinking budget. */
const minThinkingBudget = 1024;
const cached = { cache_control: { type: 'ephemeral' as const } };

export function buildRequest({ model, system, tools, messages }: RequestOptions): MessagesRequest {
  const sent = toModelMessages(messages, model);
  const { thinkingBudget = 0 } = model;
  return {
    model: model.id,
    max_tokens: model.maxOutputTokens,
    messages: markLast(sent),
    ...(system ? { system: [{ type: 'text', text: system, ...cached }] } : {}),
    ...(tools.length > 0
      ? {
          tools: tools.map(({ name, description, inputSchema }) => ({
            name,
            description,
            input_schema: inputSchema,
          })),
        }
      : {}),
    ...(thinkingBudget >= minThinkingBudget && mayThink(sent)
      ? { thinking: { type: 'enabled', budget_tokens: thinkingBudget } }
      : {}),
  };
}

/**
 * Returns the messages as the API requires them: alternating roles, tool results first in their message, and no
 * empty text. Thinking is sent only to the model that wrote it, and never as the last block of a message.
 */
function toModelMessages(
  messages: readonly ConversationMessage[],
  model: ModelSettings,
): SentMessage[] {
  const { readsImages = true } = model;
  const sent: SentMessage[] = [];
  let isAuthor = false;
  for (const message of messages) {
    // The results of an answer's calls follow it.
    if (message.role === 'assistant') isAuthor = message.model === model.id;
    const readable = toBlocks(message.content)
      .filter((block) => !isEmptyText(block))
      .flatMap((block) => forModel(block, isAuthor, formatOf(model)));
    const blocks = readable.map((block) =>
      readsImages && !isFailure(block) ? block : withoutImages(block),
    );
    while (isThinking(blocks.at(-1))) blocks.pop();
    if (blocks.length === 0) continue;
    const last = sent.at(-1);
    if (last?.role === message.role) last.content.push(...blocks);
    else sent.push({ role: message.role, content: blocks });
  }
  for (const [index, message] of sent.entries()) {
    const results = message.content.filter((block) => block.type === 'tool_result');
    if (results.length === 0) continue;
    const others = message.content.filter((block) => block.type !== 'tool_result');
    message.content = [...inOrderOfCalls(results, sent[index - 1]), ...others];
  }
  return sent;
}

/** Sorts the results in the order of their calls, because parallel calls finish in any order. */
function inOrderOfCalls(results: ToolResultBlock[], answer: SentMessage | undefined) {
  const calls = answer?.content.flatMap((block) => (block.type === 'tool_use' ? block.id : []));
  const place = ({ tool_use_id: id }: ToolResultBlock): number => calls?.indexOf(id) ?? 0;
  return results.toSorted((a, b) => place(a) - place(b));
}

export function toBlocks(content: string | ContentBlock[]): ContentBlock[] {
  return typeof content === 'string' ? [{ type: 'text', text: content }] : content;
}

function withoutImages(block: ContentBlock): ContentBlock {
  if (block.type === 'image') return unseenImage;
  if (block.type !== 'tool_result' || typeof block.content === 'string') return block;
  const content = block.content?.map((part) => (part.type === 'image' ? unseenImage : part));
  return { ...block, content };
}

/** Returns whether the block is an error result, for which the API accepts only text. */
function isFailure(block: ContentBlock): boolean {
  return block.type === 'tool_result' && block.is_error === true;
}

function isEmptyText(block: ContentBlock): boolean {
  return block.type === 'text' && block.text.trim() === '';
}

function isThinking(block: ContentBlock | undefined): boolean {
  return block?.type === 'thinking' || block?.type === 'redacted_thinking';
}

/** Removes what only the model that wrote a block can read: its thinking, its provider data, and odd ids. */
function forModel(block: ContentBlock, isAuthor: boolean, format: ModelApiFormat): ContentBlock[] {
  if (block.type === 'tool_result') {
    return [isAuthor ? block : { ...block, tool_use_id: toPlainId(block.tool_use_id) }];
  }
  if (block.type === 'redacted_thinking') return isAuthor && format === 'anthropic' ? [block] : [];
  if (block.type !== 'thinking' && block.type !== 'tool_use') return [block];
  const { provider_data: data, ...plain } = block;
  if (isAuthor && format !== 'anthropic' && data?.format === format) return [block];
  if (block.type === 'tool_use') {
    return [{ ...plain, ...(!isAuthor && { id: toPlainId(block.id) }) } as ContentBlock];
  }
  return isAuthor && format === 'anthropic' && block.signature ? [plain as ContentBlock] : [];
}

/** Some servers use dots and colons in the ids of their calls, which others reject. */
function toPlainId(id: string): string {
  return id.replaceAll(/[^\w-]/g, '_');
}

/** Returns whether thinking may be enabled. The API rejects it in a turn whose first answer had none. */
function mayThink(messages: SentMessage[]): boolean {
  const start = messages.findLastIndex(
    ({ role, content }) => role === 'user' && !content.some(({ type }) => type === 'tool_result'),
  );
  const firstAnswer = messages[start + 1];
  return !firstAnswer || isThinking(firstAnswer.content[0]);
}

/** Marks the last block for prompt caching, which makes everything up to it cheaper in the next request. */
function markLast(messages: SentMessage[]): SentMessage[] {
  const last = messages.at(-1);
  const block = last?.content.at(-1);
  if (!last || !block || isThinking(block)) return messages;
  const marked = { ...block, ...cached } as ContentBlock;
  return [...messages.slice(0, -1), { ...last, content: [...last.content.slice(0, -1), marked] }];
}
