import {
  type EngineContentBlock,
  projectEngineContentText,
} from '#main/lib/agent-engines/events/engine-content.ts';
import type { EngineEvent } from '#main/lib/agent-engines/events/engine-event.ts';
import type { EngineId } from '#main/lib/agent-engines/events/engine-session.ts';
import { normalizeEngineToolInput } from '#shared/agent-engines/native-tools.ts';
import { errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { EngineFailure } from '#shared/messages/engine-failure.ts';
import type { ContentBlock, ImageBlock, MessageStreamEvent } from '#shared/model-api/messages.ts';
import type { SdkMessage, SdkResultMessage } from '#shared/model-api/sdk-messages.ts';
import { projectHostSavedScreenshotText } from './mcp-results.ts';

interface Options {
  engine: EngineId;
  sessionId: string;
  /** Returns the name under which the conversation shows an engine's tool. */
  toHostToolName: (nativeName: string) => string;
  onMcpToolResult?: (call: { toolCallId: string; result: unknown; isError: boolean }) => void;
  log: Pick<CategoryLogger, 'warn'>;
}

interface EngineError {
  message: string;
  code?: string | null;
  category?: string;
  retryable?: boolean;
  retryAfterMs?: number;
  action?: string;
  scope?: string;
  failure?: EngineFailure;
}

type Delta = Extract<MessageStreamEvent, { type: 'content_block_delta' }>['delta'];

/** Converts the engine events of one turn to the messages that the agent SDK would have produced. */
export class EngineEventToSdkMessage {
  readonly #options: Options;
  readonly #startedAt = Date.now();
  readonly #streamIndex = new Map<'text' | 'thinking', number>();
  readonly #toolIndex = new Map<string, number>();
  readonly #toolNames = new Map<string, string>();
  readonly #toolInputSent = new Set<string>();
  #nextIndex = 0;

  constructor(options: Options) {
    this.#options = options;
  }

  convert(event: EngineEvent): SdkMessage[] {
    if (event.type === 'TextDelta') return this.#stream('text', event.delta);
    if (event.type === 'TextDone') return this.#stopStream('text');
    if (event.type === 'ThinkingDelta') return this.#stream('thinking', event.delta);
    if (event.type === 'ThinkingDone') return this.#stopStream('thinking');
    if (event.type === 'ToolCallStart' || event.type === 'ToolCallUpdated')
      return this.#tool(event);
    if (event.type === 'ToolCallCancelled') return this.#stopTool(event.toolCallId);
    if (event.type === 'RunError') return this.error(event);
    if (event.type === 'RunFinished') return this.finish();
    if (event.type !== 'ToolCallResult') return [];
    const { toolCallId, content, isError } = event;
    this.captureMcpToolResult(event);
    return this.toolDone(toolCallId, projectEngineContentText(content), isError, content);
  }

  /** Sends a tool's input the first time that it is not empty. */
  toolExecuting(toolCallId: string, input: unknown): SdkMessage[] {
    const index = this.#toolIndex.get(toolCallId);
    const name = this.#toolNames.get(toolCallId);
    if (index === undefined || !name || this.#toolInputSent.has(toolCallId)) return [];
    const text = this.#serialize(name, input);
    if (!text || text === '{}') return [];
    this.#toolInputSent.add(toolCallId);
    return [delta(index, { type: 'input_json_delta', partial_json: text })];
  }

  toolDone(
    toolCallId: string,
    resultText: string,
    isError = false,
    blocks: readonly EngineContentBlock[] = [],
  ): SdkMessage[] {
    const stop = this.#stopTool(toolCallId);
    this.#toolNames.delete(toolCallId);
    this.#toolInputSent.delete(toolCallId);
    const images = blocks.flatMap(toImageBlock);
    const text = blocks.flatMap((block) => (block.type === 'text' ? block.text : [])).join('\n');
    const result: ContentBlock = {
      type: 'tool_result',
      tool_use_id: toolCallId,
      content: images.length > 0 ? `${text && `${text}\n`}[Image content received]` : resultText,
      ...(isError && { is_error: true }),
    };
    const message = { role: 'user' as const, content: [result, ...images] };
    return [...stop, { type: 'user', parent_tool_use_id: null, message }];
  }

  finish(
    subtype = 'success',
    extra: Partial<SdkResultMessage> = {},
    failure?: EngineFailure,
  ): SdkMessage[] {
    const stops = [
      ...this.#stopStream('text'),
      ...this.#stopStream('thinking'),
      ...[...this.#toolIndex.keys()].flatMap((toolCallId) => this.#stopTool(toolCallId)),
    ];
    this.#toolNames.clear();
    this.#toolInputSent.clear();
    const result: SdkResultMessage = {
      type: 'result',
      subtype,
      is_error: subtype === 'error',
      session_id: this.#options.sessionId,
      duration_ms: Date.now() - this.#startedAt,
      num_turns: 1,
      ...(failure && { engine_failure: failure, errors: [failure.safeMessage] }),
      ...extra,
    };
    return [...stops, result];
  }

  error(error: EngineError): SdkMessage[] {
    const { message, code, category, retryable, retryAfterMs, action, scope } = error;
    const fields = {
      errors: [message],
      ...(code && { engine_error_code: code }),
      ...(category && { engine_error_category: category }),
      ...(retryable !== undefined && { retryable }),
      ...(retryAfterMs !== undefined && { retry_after_ms: retryAfterMs }),
      ...(action && { engine_error_action: action }),
      ...(scope && { engine_error_scope: scope }),
    };
    return this.finish('error', fields, error.failure);
  }

  /** Hands the engine's own copy of a result to `onMcpToolResult`. It never throws. */
  captureMcpToolResult(event: EngineEvent<'ToolCallResult'>): void {
    const { toolCallId, rawOutput, content, isError } = event;
    const result = rawOutput ?? { content, ...(isError && { isError }) };
    if (projectHostSavedScreenshotText(result) !== undefined) return;
    try {
      this.#options.onMcpToolResult?.({ toolCallId, result, isError });
    } catch (error) {
      const fields = { toolCallId, errorName: errorName(error) };
      this.#options.log.warn('Failed to capture complete Engine MCP tool result', fields);
    }
  }

  #tool(event: EngineEvent<'ToolCallStart' | 'ToolCallUpdated'>): SdkMessage[] {
    const { toolCallId: id, toolName, input, status } = event;
    const messages: SdkMessage[] = [];
    if (toolName && !this.#toolNames.has(id)) {
      const name = this.#options.toHostToolName(toolName);
      this.#toolNames.set(id, name);
      this.#toolIndex.set(id, this.#nextIndex);
      messages.push(this.#start({ type: 'tool_use', id, name, input: {} }));
    }
    messages.push(...this.toolExecuting(id, input));
    // Stopping the block publishes the input, which the user must see while the call waits for approval.
    const isInputComplete = this.#toolInputSent.has(id) || status === 'in-progress';
    return isInputComplete ? [...messages, ...this.#stopTool(id)] : messages;
  }

  #stream(kind: 'text' | 'thinking', text: string): SdkMessage[] {
    const open = this.#streamIndex.get(kind);
    const isText = kind === 'text';
    if (open !== undefined) {
      return [
        delta(
          open,
          isText ? { type: 'text_delta', text } : { type: 'thinking_delta', thinking: text },
        ),
      ];
    }
    this.#streamIndex.set(kind, this.#nextIndex);
    return [this.#start(isText ? { type: 'text', text } : { type: 'thinking', thinking: text })];
  }

  #start(block: ContentBlock): SdkMessage {
    const index = this.#nextIndex++;
    return streamEvent({ type: 'content_block_start', index, content_block: block });
  }

  #stopStream(kind: 'text' | 'thinking'): SdkMessage[] {
    return stopBlock(this.#streamIndex, kind);
  }

  #stopTool(toolCallId: string): SdkMessage[] {
    return stopBlock(this.#toolIndex, toolCallId);
  }

  #serialize(toolName: string, input: unknown): string | undefined {
    if (input === undefined || input === null) return undefined;
    try {
      const normalized = normalizeEngineToolInput(this.#options.engine, toolName, input);
      return typeof normalized === 'string' ? normalized : JSON.stringify(normalized);
    } catch {
      // The call is still shown, without its input.
      return undefined;
    }
  }
}

function stopBlock<Key>(open: Map<Key, number>, key: Key): SdkMessage[] {
  const index = open.get(key);
  open.delete(key);
  return index === undefined ? [] : [streamEvent({ type: 'content_block_stop', index })];
}

function delta(index: number, change: Delta): SdkMessage {
  return streamEvent({ type: 'content_block_delta', index, delta: change });
}

function streamEvent(event: MessageStreamEvent): SdkMessage {
  return { type: 'stream_event', parent_tool_use_id: null, event };
}

function toImageBlock(block: EngineContentBlock): ImageBlock[] {
  if (block.type !== 'image') return [];
  const { data, uri, mimeType } = block;
  if (data) return [{ type: 'image', source: { type: 'base64', media_type: mimeType, data } }];
  return uri ? [{ type: 'image', source: { type: 'url', url: uri } }] : [];
}
