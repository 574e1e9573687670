import type { ContentBlock, MessagesRequest, ToolResultBlock } from '#shared/model-api/messages.ts';
import type { ModelSettings } from '../options.ts';
import type { Tool } from '../tools/tool.ts';

/** A message of the conversation; an answer knows which model wrote it. */
export interface ConversationMessage {
  role: 'user' | 'assistant';
  content: string | ContentBlock[];
  model?: string;
}

type SentMessage = { role: 'user' | 'assistant'; content: ContentBlock[] };

export interface RequestParts {
  model: ModelSettings;
  system: string | undefined;
  tools: Tool[];
  messages: readonly ConversationMessage[];
}

const unseenImage = { type: 'text' as const, text: '[An image that you cannot see.]' };
const cached = { cache_control: { type: 'ephemeral' as const } };

export function buildRequest({ model, system, tools, messages }: RequestParts): MessagesRequest {
  const sent = toModelMessages(messages, model);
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
    ...(model.thinkingBudget && mayThink(sent)
      ? { thinking: { type: 'enabled', budget_tokens: model.thinkingBudget } }
      : {}),
  };
}

/**
 * The messages as the API takes them: roles in turns, results before anything else in their message, no
 * empty text. Thinking goes back only to the model that signed it, and not without what it led to.
 */
function toModelMessages(
  messages: readonly ConversationMessage[],
  { id, readsImages = true }: ModelSettings,
): SentMessage[] {
  const sent: SentMessage[] = [];
  for (const message of messages) {
    const readable = toBlocks(message.content).filter(
      (block) => !isEmptyText(block) && (!isThinking(block) || isSigned(block, message, id)),
    );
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

/** Calls that run side by side end in any order. */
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

/** The API takes only words for it. */
function isFailure(block: ContentBlock): boolean {
  return block.type === 'tool_result' && block.is_error === true;
}

function isEmptyText(block: ContentBlock): boolean {
  return block.type === 'text' && block.text.trim() === '';
}

function isThinking(block: ContentBlock | undefined): boolean {
  return block?.type === 'thinking' || block?.type === 'redacted_thinking';
}

function isSigned(block: ContentBlock, message: ConversationMessage, model: string): boolean {
  return message.model === model && (block.type !== 'thinking' || Boolean(block.signature));
}

/** The API refuses to think on after calls that were made without thinking. */
function mayThink(messages: SentMessage[]): boolean {
  const answer = messages.findLast((message) => message.role === 'assistant');
  const hasCalls = answer?.content.some((block) => block.type === 'tool_use') ?? false;
  return !hasCalls || isThinking(answer?.content[0]);
}

/** Everything up to the marked block is cheap the next time. */
function markLast(messages: SentMessage[]): SentMessage[] {
  const last = messages.at(-1);
  const block = last?.content.at(-1);
  if (!last || !block || isThinking(block)) return messages;
  const marked = { ...block, ...cached } as ContentBlock;
  return [...messages.slice(0, -1), { ...last, content: [...last.content.slice(0, -1), marked] }];
}
