import type { ContentBlock, ModelUsage } from '#shared/model-api/messages.ts';
import { type ConversationMessage, toBlocks } from './model/request.ts';

const bytesPerToken = 4;
export const imageTokens = 1600;

/** Measures the context as the server's last token count plus an estimate of the messages added since. */
export class ContextMeter {
  #counted: { tokens: number; messages: number } | undefined;
  #plausibleTokens = Infinity;
  #isCountWrong = false;

  /** Records the usage of an answer. `messages` is the length of the conversation including that answer. */
  note(usage: ModelUsage, messages: number): void {
    const input =
      (usage.input_tokens ?? 0) +
      (usage.cache_read_input_tokens ?? 0) +
      (usage.cache_creation_input_tokens ?? 0);
    // Some servers report no usage, or only the output. Then the whole context is estimated.
    const tokens = input + (usage.output_tokens ?? 0);
    // A count that a summary does not lower would have the conversation summarised before every request.
    this.#isCountWrong ||= tokens > this.#plausibleTokens;
    this.#plausibleTokens = Infinity;
    this.#counted = input > 0 && !this.#isCountWrong ? { tokens, messages } : undefined;
  }

  /** Ignores the server's counts from now on if the next one is hardly below the size before a summary. */
  expectBelow(size: number): void {
    this.#plausibleTokens = size * 0.9;
  }

  /** Discards the last count, which is wrong once messages have been removed. */
  reset(): void {
    this.#counted = undefined;
  }

  /**
   * Returns the size in tokens. `readOverhead` estimates the system prompt and tools, and is called until the server
   * has counted.
   */
  measure(messages: readonly ConversationMessage[], readOverhead: () => number): number {
    if (!this.#counted) return readOverhead() + estimateMessages(messages);
    return this.#counted.tokens + estimateMessages(messages.slice(this.#counted.messages));
  }
}

function estimateMessages(messages: readonly ConversationMessage[]): number {
  return messages
    .flatMap((message) => toBlocks(message.content))
    .reduce((sum, block) => sum + estimateBlock(block), 0);
}

/**
 * Estimates tokens from bytes, not characters, because one Chinese character is about as large as one English
 * word.
 */
export function estimateText(text: string): number {
  return Math.ceil(Buffer.byteLength(text) / bytesPerToken);
}

function estimateBlock(block: ContentBlock): number {
  if (block.type === 'image') return imageTokens;
  if (block.type === 'text') return estimateText(block.text);
  if (block.type === 'thinking') return estimateText(block.thinking);
  if (block.type !== 'tool_result') return estimateText(JSON.stringify(block));
  if (typeof block.content === 'string') return estimateText(block.content);
  return (block.content ?? []).reduce((sum, part) => sum + estimateBlock(part), 0);
}
