import { closeBrackets, isRecord, parseJson } from '#shared/json.ts';
import type {
  ContentBlock,
  MessageStreamEvent,
  ModelUsage,
  ProviderData,
} from '#shared/model-api/messages.ts';
import { cutAnswerFailure } from './model-failure.ts';

/** Several times what any model may write at once. A server that sends without end would fill the memory and the disk. */
const maxLength = 2_000_000;
/** Every text or call costs memory and time, however short it is. */
const blockLength = 1000;

export interface ModelAnswer {
  id: string;
  model: string;
  role: 'assistant';
  content: ContentBlock[];
  stop_reason: string | null;
  usage: ModelUsage;
}

/** Assembles an answer from its stream events. Throws a `ModelFailure` if it does not come to its end. */
export class AnswerBuilder {
  readonly answer: ModelAnswer = {
    id: '',
    model: '',
    role: 'assistant',
    content: [],
    stop_reason: null,
    usage: {},
  };
  /** The ids of the tool calls whose input is incomplete or not valid JSON. */
  readonly brokenCalls = new Set<string>();
  /** The ids of those that lack only closing brackets, which models forget. */
  readonly #unclosedCalls = new Set<string>();
  readonly #blocks = new Map<number, { block: ContentBlock; inputText: string }>();
  #length = 0;
  #newText = '';
  #hasText = false;

  add(event: MessageStreamEvent): void {
    switch (event.type) {
      case 'message_start':
        // A request that is retried after thinking starts over.
        this.#blocks.clear();
        this.#length = 0;
        this.answer.content = [];
        this.answer.usage = {};
        this.answer.id = event.message.id;
        this.answer.model = event.message.model;
        this.#count(event.message.usage);
        return;
      case 'content_block_start': {
        this.#lengthen(blockLength + JSON.stringify(event.content_block).length);
        const block = { ...event.content_block };
        this.#blocks.set(event.index, { block, inputText: '' });
        if (block.type === 'text') this.#noteText(block.text, true);
        if (block.type === 'tool_use') this.brokenCalls.add(block.id);
        this.answer.content.push(block);
        return;
      }
      case 'content_block_delta':
        this.#extend(event);
        return;
      case 'content_block_stop':
        this.#finish(event.index, event.provider_data);
        return;
      case 'message_delta':
        this.answer.stop_reason = event.delta.stop_reason ?? this.answer.stop_reason;
        // In an answer that was cut, more than the brackets may be missing.
        if (event.delta.stop_reason === 'tool_use') {
          for (const id of this.#unclosedCalls) this.brokenCalls.delete(id);
        }
        this.#count(event.usage ?? {});
        return;
      case 'message_stop':
      case 'ping':
      case 'error':
    }
  }

  /**
   * Returns the text so far. It is all that can be kept of an unfinished answer, as thinking and calls must be
   * complete.
   */
  get partialText(): string {
    return this.answer.content
      .map((block) => (block.type === 'text' ? block.text : ''))
      .filter(Boolean)
      .join('\n\n');
  }

  /** Returns true once the user has seen text or a tool call, so that a retry must not start over unnoticed. */
  get hasOutput(): boolean {
    return this.answer.content.some(({ type }) => !type.includes('thinking'));
  }

  get callIds(): string[] {
    return this.answer.content.flatMap((block) => (block.type === 'tool_use' ? block.id : []));
  }

  /** Returns what was added to `partialText` since the last call, without reading the rest of a long answer again. */
  takeNewText(): string {
    const text = this.#newText;
    this.#newText = '';
    return text;
  }

  #lengthen(length: number): void {
    this.#length += length;
    if (this.#length > maxLength) throw cutAnswerFailure(false);
  }

  #noteText(text: string, isFirst: boolean): void {
    if (text === '') return;
    if (isFirst && this.#hasText) this.#newText += '\n\n';
    this.#newText += text;
    this.#hasText = true;
  }

  #extend(event: Extract<MessageStreamEvent, { type: 'content_block_delta' }>): void {
    const open = this.#blocks.get(event.index);
    if (!open) return;
    const { block } = open;
    const { delta } = event;
    const { type: _, ...added } = delta;
    this.#lengthen(Object.values(added).join('').length);
    if (delta.type === 'text_delta' && block.type === 'text') {
      this.#noteText(delta.text, block.text === '');
      block.text += delta.text;
    }
    if (delta.type === 'input_json_delta') open.inputText += delta.partial_json;
    if (block.type !== 'thinking') return;
    if (delta.type === 'thinking_delta') block.thinking += delta.thinking;
    if (delta.type === 'signature_delta') {
      block.signature = (block.signature ?? '') + delta.signature;
    }
  }

  #finish(index: number, providerData: ProviderData | undefined): void {
    const open = this.#blocks.get(index);
    if (open && providerData) open.block.provider_data = providerData;
    if (open?.block.type !== 'tool_use') return;
    const { inputText, block } = open;
    const complete = inputText === '' ? block.input : parseJson(inputText);
    const input = complete ?? parseJson(closeBrackets(inputText));
    if (!isRecord(input)) return;
    block.input = input;
    if (complete === undefined) this.#unclosedCalls.add(block.id);
    else this.brokenCalls.delete(block.id);
  }

  /** Merges token counts. Later counts replace earlier ones, and missing ones keep their value. */
  #count(usage: ModelUsage): void {
    const known = Object.entries(usage).filter(
      ([, value]) => value !== null && value !== undefined,
    );
    this.answer.usage = { ...this.answer.usage, ...Object.fromEntries(known) };
  }
}
