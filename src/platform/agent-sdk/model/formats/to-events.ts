import { randomUUID } from 'node:crypto';
import type {
  LanguageModelV3StreamPart,
  LanguageModelV3ToolCall,
  SharedV3ProviderMetadata,
} from '@ai-sdk/provider';
import { errorMessage } from '#shared/errors.ts';
import type {
  ContentBlock,
  MessageStreamEvent,
  MessagesRequest,
  ProviderData,
} from '#shared/model-api/messages.ts';
import type { ModelApiFormat } from '#shared/model-api/model-api-format.ts';
import { cutStreamFailure } from '../event-stream.ts';
import { unreadableAnswerFailure } from '../model-failure.ts';
import { fullWindowReason } from './finish-reasons.ts';
import { toWireName } from './tool-names.ts';

type Delta = Extract<MessageStreamEvent, { type: 'content_block_delta' }>['delta'];
type Finish = Extract<LanguageModelV3StreamPart, { type: 'finish' }>;

interface Translation {
  format: ModelApiFormat;
  request: MessagesRequest;
  /** Returns what must be sent back with a block, given the library's metadata for it. */
  metadataOf: (
    block: 'thinking' | 'tool_use',
    metadata: SharedV3ProviderMetadata | undefined,
  ) => SharedV3ProviderMetadata | undefined;
}

const stopReasons: Record<string, string> = { length: 'max_tokens', 'content-filter': 'refusal' };

/** Translates the stream of a library into Messages events. */
export async function* toMessageEvents(
  parts: AsyncIterable<LanguageModelV3StreamPart>,
  translation: Translation,
): AsyncGenerator<MessageStreamEvent, void> {
  const writer = new EventWriter(translation);
  yield writer.start();
  for await (const part of parts) {
    yield* writer.translate(part);
    if (part.type === 'finish') return;
  }
  throw cutStreamFailure();
}

export function newId(prefix: string): string {
  return `${prefix}_${randomUUID().replaceAll('-', '')}`;
}

class EventWriter {
  readonly #translation: Translation;
  /** The open blocks, by their kind and the library's id. */
  readonly #open = new Map<string, { index: number; isEmpty: boolean }>();
  #nextIndex = 0;
  #hasCalls = false;

  constructor(translation: Translation) {
    this.#translation = translation;
  }

  start(): MessageStreamEvent {
    const { model } = this.#translation.request;
    const message = { id: newId('msg'), model, content: [], stop_reason: null, usage: {} };
    return { type: 'message_start', message: { type: 'message', role: 'assistant', ...message } };
  }

  translate(part: LanguageModelV3StreamPart): MessageStreamEvent[] {
    switch (part.type) {
      case 'text-delta':
        return [
          ...this.#begin(`text ${part.id}`, { type: 'text', text: '' }),
          ...this.#extend(`text ${part.id}`, { type: 'text_delta', text: part.delta }),
        ];
      case 'text-end':
        return this.#end(`text ${part.id}`);
      case 'reasoning-start':
        return this.#begin(`thinking ${part.id}`, { type: 'thinking', thinking: '' });
      case 'reasoning-delta':
        return this.#extend(`thinking ${part.id}`, {
          type: 'thinking_delta',
          thinking: part.delta,
        });
      case 'reasoning-end':
        return this.#end(`thinking ${part.id}`, this.#dataOf('thinking', part.providerMetadata));
      case 'tool-input-start':
        return this.#beginCall(part.id, part.toolName);
      case 'tool-input-delta':
        return this.#extendCall(part.id, part.delta);
      case 'tool-call':
        return this.#endCall(part);
      case 'finish':
        return this.#finish(part);
      case 'error':
        throw unreadableAnswerFailure(errorMessage(part.error));
      case 'stream-start':
      case 'response-metadata':
      case 'text-start':
      case 'tool-input-end':
      case 'tool-approval-request':
      case 'tool-result':
      case 'file':
      case 'source':
      case 'raw':
        return [];
    }
  }

  #beginCall(callId: string, wireName: string): MessageStreamEvent[] {
    this.#hasCalls = true;
    const tool = this.#translation.request.tools?.find(({ name }) => toWireName(name) === wireName);
    // Some servers number their calls from zero in every answer, but the host needs unique ids.
    const call = { id: newId('call'), name: tool?.name ?? wireName, input: {} };
    return this.#begin(`call ${callId}`, { type: 'tool_use', ...call });
  }

  #extendCall(callId: string, json: string): MessageStreamEvent[] {
    if (json === '') return [];
    return this.#extend(`call ${callId}`, { type: 'input_json_delta', partial_json: json });
  }

  #endCall(call: LanguageModelV3ToolCall): MessageStreamEvent[] {
    const { toolCallId: id, toolName, input, providerMetadata } = call;
    const key = `call ${id}`;
    return [
      ...this.#beginCall(id, toolName),
      ...(this.#open.get(key)?.isEmpty ? this.#extendCall(id, input) : []),
      ...this.#end(key, { ...this.#dataOf('tool_use', providerMetadata), call_id: id }),
    ];
  }

  #finish({ finishReason, usage: { inputTokens, outputTokens } }: Finish): MessageStreamEvent[] {
    const { unified, raw } = finishReason;
    if (unified === 'error') throw cutStreamFailure();
    const stop_reason =
      raw === fullWindowReason
        ? fullWindowReason
        : (stopReasons[unified] ?? (this.#hasCalls ? 'tool_use' : 'end_turn'));
    const usage = {
      input_tokens: inputTokens.noCache ?? inputTokens.total,
      cache_read_input_tokens: inputTokens.cacheRead,
      output_tokens: outputTokens.total,
    };
    return [{ type: 'message_delta', delta: { stop_reason }, usage }, { type: 'message_stop' }];
  }

  #dataOf(block: 'thinking' | 'tool_use', metadata?: SharedV3ProviderMetadata): ProviderData {
    const { format, metadataOf } = this.#translation;
    return { format, metadata: metadataOf(block, metadata) };
  }

  #begin(key: string, block: ContentBlock): MessageStreamEvent[] {
    if (this.#open.has(key)) return [];
    const index = this.#nextIndex++;
    this.#open.set(key, { index, isEmpty: true });
    return [{ type: 'content_block_start', index, content_block: block }];
  }

  #extend(key: string, delta: Delta): MessageStreamEvent[] {
    const block = this.#open.get(key);
    if (!block) return [];
    block.isEmpty = false;
    return [{ type: 'content_block_delta', index: block.index, delta }];
  }

  #end(key: string, data?: ProviderData): MessageStreamEvent[] {
    const block = this.#open.get(key);
    if (!block) return [];
    this.#open.delete(key);
    return [{ type: 'content_block_stop', index: block.index, provider_data: data }];
  }
}
