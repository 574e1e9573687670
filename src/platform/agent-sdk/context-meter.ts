import type { ContentBlock, ModelUsage } from '#shared/model-api/messages.ts';
import { type ConversationMessage, toBlocks } from './model/request.ts';

const bytesPerToken = 4;
const imageTokens = 1600;

/** How full the context is: what the model counted last, and an estimate of what came after. */
export class ContextMeter {
  #counted: { tokens: number; messages: number } | undefined;

  /** Takes the counts of an answer that is now the last of so many messages. */
  note(usage: ModelUsage, messages: number): void {
    const tokens =
      (usage.input_tokens ?? 0) +
      (usage.cache_read_input_tokens ?? 0) +
      (usage.cache_creation_input_tokens ?? 0) +
      (usage.output_tokens ?? 0);
    this.#counted = tokens > 0 ? { tokens, messages } : undefined;
  }

  /** After messages have gone, the old count says nothing. */
  reset(): void {
    this.#counted = undefined;
  }

  /** `overhead` is the size of the system prompt and the tools, which a count includes. */
  measure(messages: readonly ConversationMessage[], overhead: number): number {
    if (!this.#counted) return overhead + estimateMessages(messages);
    return this.#counted.tokens + estimateMessages(messages.slice(this.#counted.messages));
  }
}

function estimateMessages(messages: readonly ConversationMessage[]): number {
  return messages
    .flatMap((message) => toBlocks(message.content))
    .reduce((sum, block) => sum + estimateBlock(block), 0);
}

/** Bytes and not characters: a Chinese character is about one token, an English word too. */
export function estimateText(text: string): number {
  return Math.ceil(Buffer.byteLength(text) / bytesPerToken);
}

function estimateBlock(block: ContentBlock): number {
  if (block.type === 'image') return imageTokens;
  if (block.type === 'text') return estimateText(block.text);
  if (block.type !== 'tool_result') return estimateText(JSON.stringify(block));
  if (typeof block.content === 'string') return estimateText(block.content);
  return (block.content ?? []).reduce((sum, part) => sum + estimateBlock(part), 0);
}
