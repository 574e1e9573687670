import { randomUUID } from 'node:crypto';
import { normalizeAcpContentBlock } from './acp-content.ts';
import type { AcpUpdate } from './acp-status-updates.ts';
import type { EngineMetadata, EngineTextBlock } from './engine-content.ts';
import { type EngineEvent, engineEvent } from './engine-event.ts';
import { metadataOf, textOf } from './wire-values.ts';

/** Turns the message chunks of one agent into text and thinking streams, of which one is open at a time. */
export class AcpMessageStreams {
  #textMessageId: string | undefined;
  #thinkingMessageId: string | undefined;

  handleContentChunk(update: AcpUpdate, role: 'assistant' | 'thought'): EngineEvent[] {
    const content = normalizeAcpContentBlock(update.content);
    if (!content)
      return [engineEvent('Custom', { name: 'acp_content_block_unknown', data: update })];
    const messageId = textOf(update.messageId);
    const metadata = metadataOf(update);
    if (content.type !== 'text') {
      const fields = { messageId: messageId ?? randomUUID(), role, content, metadata };
      return [...this.close(), engineEvent('ContentAvailable', fields)];
    }
    return role === 'assistant'
      ? this.handleTextChunk(content, messageId, metadata)
      : this.handleThinkingChunk(content, messageId, metadata);
  }

  handleTextChunk(content: EngineTextBlock, id?: string, metadata?: EngineMetadata): EngineEvent[] {
    if (content.text === '') return [];
    const events = continues(this.#textMessageId, id) ? [] : this.close();
    const messageId = this.#textMessageId ?? id ?? randomUUID();
    if (!this.#textMessageId) events.push(engineEvent('TextStart', { messageId }));
    this.#textMessageId = messageId;
    events.push(engineEvent('TextDelta', { messageId, delta: content.text, content, metadata }));
    return events;
  }

  handleThinkingChunk(
    content: EngineTextBlock,
    id?: string,
    metadata?: EngineMetadata,
  ): EngineEvent[] {
    if (content.text === '') return [];
    const events = continues(this.#thinkingMessageId, id) ? [] : this.close();
    const messageId = this.#thinkingMessageId ?? id ?? randomUUID();
    if (!this.#thinkingMessageId) events.push(engineEvent('ThinkingStart', { messageId }));
    this.#thinkingMessageId = messageId;
    events.push(
      engineEvent('ThinkingDelta', { messageId, delta: content.text, content, metadata }),
    );
    return events;
  }

  close(): EngineEvent[] {
    const events: EngineEvent[] = [];
    if (this.#thinkingMessageId) {
      events.push(engineEvent('ThinkingDone', { messageId: this.#thinkingMessageId }));
    }
    if (this.#textMessageId) {
      events.push(engineEvent('TextDone', { messageId: this.#textMessageId, fullText: null }));
    }
    this.#textMessageId = undefined;
    this.#thinkingMessageId = undefined;
    return events;
  }
}

function continues(openId: string | undefined, chunkId = openId): boolean {
  return openId !== undefined && openId === chunkId;
}
