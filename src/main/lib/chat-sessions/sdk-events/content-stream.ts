import { randomUUID } from 'node:crypto';
import { parseJson } from '#shared/json.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { ContentBlock, MessageStreamEvent } from '#shared/model-api/messages.ts';
import type { SdkAssistantMessage } from '#shared/model-api/sdk-messages.ts';

type OpenBlock =
  | { type: 'text'; id: string; text: string }
  | { type: 'thinking'; id: string; text: string; startedAt: number }
  | { type: 'tool'; id: string; toolName: string; inputText: string };

/**
 * What the main agent, or one sub-agent, writes. Several write at the same time, so each has a stream of
 * its own. The id of anything in a sub-agent's begins with the tool call that launched it, and a colon.
 */
export class ContentStream {
  readonly #parentToolUseId: string | null;
  readonly #openBlocks = new Map<number, OpenBlock>();
  readonly #knownToolCalls = new Set<string>();
  #messageId: string = randomUUID();
  /** When the message arrives as a whole, there is nothing new in it. */
  #isStreamed = false;

  constructor(parentToolUseId: string | null) {
    this.#parentToolUseId = parentToolUseId;
  }

  idOf(id: string): string {
    return this.#parentToolUseId === null ? id : `${this.#parentToolUseId}:${id}`;
  }

  addPiece(event: MessageStreamEvent): SessionEvent[] {
    switch (event.type) {
      case 'message_start': {
        const events = this.close();
        this.#messageId = event.message.id;
        this.#isStreamed = true;
        return events;
      }
      case 'content_block_start':
        return this.#openBlock(event.index, event.content_block);
      case 'content_block_delta':
        return this.#extendBlock(event);
      case 'content_block_stop':
        return this.#closeBlock(event.index);
      case 'message_stop':
        return this.close();
      case 'message_delta':
      case 'ping':
      case 'error':
        return [];
    }
  }

  /** The message that the pieces have made, or one that nobody streamed. */
  addWhole(message: SdkAssistantMessage): SessionEvent[] {
    const events = this.close();
    if (!this.#isStreamed) this.#messageId = message.uuid ?? randomUUID();
    message.message.content.forEach((block, index) => {
      const isKnown =
        block.type === 'tool_use' ? this.#knownToolCalls.has(block.id) : this.#isStreamed;
      if (isKnown) return;
      events.push(...this.#openBlock(index, block));
      const open = this.#openBlocks.get(index);
      if (open?.type === 'tool' && block.type === 'tool_use') {
        open.inputText = JSON.stringify(block.input);
      }
      events.push(...this.#closeBlock(index));
    });
    this.#isStreamed = false;
    return events;
  }

  /** Ends whatever is still open: the stream may have broken off. */
  close(): SessionEvent[] {
    return [...this.#openBlocks.keys()].flatMap((index) => this.#closeBlock(index));
  }

  #openBlock(index: number, block: ContentBlock): SessionEvent[] {
    const parentToolUseId = this.#parentToolUseId;
    const id = this.idOf(`${this.#messageId}-${index}`);
    if (block.type === 'text') {
      this.#openBlocks.set(index, { type: 'text', id, text: '' });
      const start: SessionEvent[] = parentToolUseId === null ? [{ type: 'text-start', id }] : [];
      return [...start, ...this.#addText(index, block.text)];
    }
    if (block.type === 'thinking') {
      this.#openBlocks.set(index, { type: 'thinking', id, text: '', startedAt: Date.now() });
      return this.#addText(index, block.thinking);
    }
    if (block.type !== 'tool_use') return [];
    const { name: toolName } = block;
    const toolCallId = this.idOf(block.id);
    this.#knownToolCalls.add(block.id);
    this.#openBlocks.set(index, { type: 'tool', id: toolCallId, toolName, inputText: '' });
    return [{ type: 'tool-input-start', toolCallId, toolName, parentToolUseId }];
  }

  #extendBlock({
    index,
    delta,
  }: Extract<MessageStreamEvent, { type: 'content_block_delta' }>): SessionEvent[] {
    if (delta.type === 'text_delta') return this.#addText(index, delta.text);
    if (delta.type === 'thinking_delta') return this.#addText(index, delta.thinking);
    const block = this.#openBlocks.get(index);
    if (delta.type !== 'input_json_delta' || block?.type !== 'tool') return [];
    block.inputText += delta.partial_json;
    return [{ type: 'tool-input-delta', toolCallId: block.id, inputTextDelta: delta.partial_json }];
  }

  #addText(index: number, delta: string): SessionEvent[] {
    const block = this.#openBlocks.get(index);
    if (!block || block.type === 'tool' || delta === '') return [];
    const isFirst = block.text === '';
    block.text += delta;
    const parentToolUseId = this.#parentToolUseId;
    if (block.type === 'thinking') {
      return isFirst
        ? [{ type: 'reasoning', toolCallId: block.id, text: delta, parentToolUseId }]
        : [{ type: 'reasoning-delta', toolCallId: block.id, delta }];
    }
    // A sub-agent's text is shown when it is whole: only the main agent writes into the message itself.
    return parentToolUseId === null ? [{ type: 'text-delta', id: block.id, delta }] : [];
  }

  #closeBlock(index: number): SessionEvent[] {
    const block = this.#openBlocks.get(index);
    if (!block) return [];
    this.#openBlocks.delete(index);
    const parentToolUseId = this.#parentToolUseId;
    const toolCallId = block.id;
    if (block.type === 'tool') {
      const { toolName, inputText } = block;
      // What is no JSON is kept as it was written.
      const input = inputText === '' ? {} : (parseJson(inputText) ?? inputText);
      return [{ type: 'tool-input-available', toolCallId, toolName, input, parentToolUseId }];
    }
    if (block.type === 'text' && parentToolUseId === null)
      return [{ type: 'text-end', id: block.id }];
    if (block.text === '') return [];

    const input = { text: block.text };
    const call = { type: 'tool-input-available', toolCallId, input, parentToolUseId } as const;
    if (block.type === 'text') return [{ ...call, toolName: 'TaskText' }];
    const output = { completed: true, durationMs: Date.now() - block.startedAt };
    return [
      { ...call, toolName: 'Thinking' },
      { type: 'tool-output-available', toolCallId, output },
    ];
  }
}
