import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { parseJson } from '#shared/json.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { ContentBlock, MessageStreamEvent } from '#shared/model-api/messages.ts';
import type { SdkAssistantMessage } from '#shared/model-api/sdk-messages.ts';

type OpenBlock =
  | { type: 'text'; id: string; text: string }
  | { type: 'thinking'; id: string; text: string; startedAt: number }
  | { type: 'tool'; id: string; toolName: string; inputText: string };

type BlockOf<Type> = Extract<OpenBlock, { type: Type }>;

/**
 * Converts the output of the main agent or of one sub-agent. Each has its own stream, because they write
 * concurrently. A sub-agent's ids start with the id of the tool call that launched it and a colon.
 */
export class ContentStream {
  readonly #parentToolUseId: string | null;
  readonly #openBlocks = new Map<number, OpenBlock>();
  /** The inputs that were streamed, by the id of their call. */
  readonly #streamedInputs = new Map<string, unknown>();
  #messageId: string = randomUUID();
  /** True if the current message was streamed, in which case the complete message adds no text. */
  #isStreamed = false;

  constructor(parentToolUseId: string | null) {
    this.#parentToolUseId = parentToolUseId;
  }

  idOf(id: string): string {
    return this.#parentToolUseId === null ? id : `${this.#parentToolUseId}:${id}`;
  }

  addStreamEvent(event: MessageStreamEvent): SessionEvent[] {
    switch (event.type) {
      case 'message_start': {
        const events = this.close();
        this.#messageId = event.message.id;
        this.#isStreamed = true;
        return events;
      }
      case 'content_block_start':
        // A `message_start` that does not parse is dropped; the text must still not be added twice.
        if (!this.#isStreamed) this.#messageId = randomUUID();
        this.#isStreamed = true;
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

  /** Adds a complete message, skipping whatever has already been streamed. */
  addMessage(message: SdkAssistantMessage): SessionEvent[] {
    const events = this.close();
    if (!this.#isStreamed) this.#messageId = message.uuid ?? randomUUID();
    message.message.content.forEach((block, index) => {
      if (block.type === 'tool_use' && this.#streamedInputs.has(this.idOf(block.id))) {
        events.push(...this.#correctInput(block));
        return;
      }
      if (block.type !== 'tool_use' && this.#isStreamed) return;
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

  /** Closes every open block, because the stream may have been cut off. */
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
    this.#streamedInputs.set(toolCallId, undefined);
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
    const parentToolUseId = this.#parentToolUseId;
    // Only the main agent streams into the message. A sub-agent's text is shown once it is complete.
    if (block.type === 'text' && parentToolUseId === null) {
      return [{ type: 'text-delta', id: block.id, delta }];
    }
    const isFirst = block.text === '';
    block.text += delta;
    if (block.type === 'text') return [];
    return isFirst
      ? [{ type: 'reasoning', toolCallId: block.id, text: delta, parentToolUseId }]
      : [{ type: 'reasoning-delta', toolCallId: block.id, delta }];
  }

  #closeBlock(index: number): SessionEvent[] {
    const block = this.#openBlocks.get(index);
    if (!block) return [];
    this.#openBlocks.delete(index);
    if (block.type === 'tool') return this.#endToolInput(block);
    return block.type === 'text' ? this.#endTextBlock(block) : this.#endThinking(block);
  }

  #endToolInput({ id, toolName, inputText }: BlockOf<'tool'>): SessionEvent[] {
    // Input that is not valid JSON is kept as text.
    const input = inputText === '' ? {} : (parseJson(inputText) ?? inputText);
    this.#streamedInputs.set(id, input);
    return [this.#inputAvailable(id, toolName, input)];
  }

  /** The complete message has the input as the tool gets it, which can differ from what the model has written. */
  #correctInput({ id, name, input }: Extract<ContentBlock, { type: 'tool_use' }>): SessionEvent[] {
    const toolCallId = this.idOf(id);
    if (isDeepStrictEqual(this.#streamedInputs.get(toolCallId), input)) return [];
    return [this.#inputAvailable(toolCallId, name, input)];
  }

  #endTextBlock({ id, text }: BlockOf<'text'>): SessionEvent[] {
    if (this.#parentToolUseId === null) return [{ type: 'text-end', id }];
    return text === '' ? [] : [this.#inputAvailable(id, 'TaskText', { text })];
  }

  #endThinking({ id, text, startedAt }: BlockOf<'thinking'>): SessionEvent[] {
    if (text === '') return [];
    const output = { completed: true, durationMs: Date.now() - startedAt };
    return [
      this.#inputAvailable(id, 'Thinking', { text }),
      { type: 'tool-output-available', toolCallId: id, output },
    ];
  }

  #inputAvailable(toolCallId: string, toolName: string, input: unknown): SessionEvent {
    const parentToolUseId = this.#parentToolUseId;
    return { type: 'tool-input-available', toolCallId, toolName, input, parentToolUseId };
  }
}
