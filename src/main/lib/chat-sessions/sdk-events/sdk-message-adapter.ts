import { ENGINE_FAILURE_SCHEMA_VERSION } from '#shared/messages/engine-failure.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type {
  SdkAssistantMessage,
  SdkCompaction,
  SdkMessage,
  SdkResultMessage,
  SdkUserMessage,
} from '#shared/model-api/sdk-messages.ts';
import { projectEngineFailureToApiError, type ApiErrorOptions } from './api-error-projection.ts';
import { ContentStream } from './content-stream.ts';
import { isEmptyCompaction, isInterruptedResult, projectFailedResult } from './result-error.ts';
import { extractMcpToolImages, textOfToolResult, withoutImages } from './tool-results.ts';

/**
 * Turns the messages of the agent SDK into the events of a session: one adapter for one attempt at a turn,
 * one message after the other.
 */
export class SdkMessageToSessionEventAdapter {
  readonly #options: Pick<ApiErrorOptions, 'resolveApiErrorKey'>;
  /** By the tool call that launched a sub-agent; null for the main agent. */
  readonly #streams = new Map<string | null, ContentStream>();
  readonly #messageUuids: string[] = [];
  #openCompaction: string | undefined;

  constructor(options: Pick<ApiErrorOptions, 'resolveApiErrorKey'> = {}) {
    this.#options = options;
  }

  convert(message: SdkMessage): SessionEvent[] {
    switch (message.type) {
      case 'stream_event':
        return this.#streamOf(message.parent_tool_use_id).addPiece(message.event);
      case 'assistant':
        return this.#assistant(message);
      case 'user':
        return this.#toolResults(message);
      case 'result':
        return this.#result(message);
      case 'system':
        return message.subtype === 'compaction' ? this.#compaction(message) : [];
      case 'command_lifecycle':
      case 'prompt_suggestion':
        return [];
    }
  }

  /** Closes a compaction whose end will never be reported, because the turn or its runtime is gone. */
  settleInterruptedCompaction(outcome: 'cancelled' | 'failed'): SessionEvent[] {
    const closed = this.#closeCompaction(outcome);
    if (closed.length === 0 || outcome === 'cancelled') return closed;
    const failure = projectEngineFailureToApiError(
      {
        classificationStatus: 'classified',
        schemaVersion: ENGINE_FAILURE_SCHEMA_VERSION,
        kind: 'protocol-error',
        reason: 'compaction-failed',
        phase: 'turn',
        safeMessage: 'Compaction stream ended before a result was received',
        retryDisposition: 'user-retryable',
        diagnostics: { decoderId: 'compaction-stream', protocol: 'host' },
      },
      this.#options,
    );
    return [...closed, failure];
  }

  #assistant(message: SdkAssistantMessage): SessionEvent[] {
    const { uuid, parent_tool_use_id: parentToolUseId } = message;
    const events = this.#streamOf(parentToolUseId).addWhole(message);
    if (!uuid || parentToolUseId !== null) return events;
    this.#messageUuids.push(uuid);
    const messageMetadata = { sdkMessageUuid: uuid, sdkMessageUuids: [...this.#messageUuids] };
    return [...events, { type: 'message-metadata', messageMetadata }];
  }

  #toolResults(message: SdkUserMessage): SessionEvent[] {
    const { content } = message.message;
    if (typeof content === 'string') return [];
    const resultCount = content.filter((block) => block.type === 'tool_result').length;
    const stream = this.#streamOf(message.parent_tool_use_id);
    let toolCallId: string | undefined;
    return content.flatMap((block) => {
      // An engine puts the images of a result behind it.
      if (block.type === 'image' && toolCallId) return extractMcpToolImages([block], toolCallId);
      if (block.type !== 'tool_result') return [];
      toolCallId = stream.idOf(block.tool_use_id);
      const complete = resultCount === 1 ? message.tool_use_result : undefined;
      const result = complete ?? block.content ?? '';
      const outcome: SessionEvent = block.is_error
        ? { type: 'tool-output-error', toolCallId, errorText: textOfToolResult(block.content) }
        : { type: 'tool-output-available', toolCallId, output: withoutImages(result) };
      return [outcome, ...extractMcpToolImages(result, toolCallId)];
    });
  }

  #result(message: SdkResultMessage): SessionEvent[] {
    const events = [...this.#streams.values()].flatMap((stream) => stream.close());
    const isInterrupted = isInterruptedResult(message);
    const outcome = isInterrupted ? 'cancelled' : message.is_error ? 'failed' : 'completed';
    events.push(...this.#closeCompaction(outcome));
    if (message.is_error && !isInterrupted && !isEmptyCompaction(message)) {
      events.push(projectFailedResult(message, this.#options));
    }
    return [...events, { type: 'finish' }];
  }

  #compaction({ compaction_id, status, summary, error }: SdkCompaction): SessionEvent[] {
    this.#openCompaction = compaction_id;
    if (status !== 'in-progress') return this.#closeCompaction(status, summary, error);
    return [{ type: 'system-Compact', toolCallId: compaction_id, state: 'input-streaming' }];
  }

  #closeCompaction(
    status: 'completed' | 'cancelled' | 'failed',
    summary?: string,
    errorText?: string,
  ): SessionEvent[] {
    const compactionId = this.#openCompaction;
    if (compactionId === undefined) return [];
    this.#openCompaction = undefined;
    return [
      {
        type: 'context-compaction-updated',
        compactionId,
        status,
        ...(summary !== undefined && { summary: [{ type: 'text', text: summary }] }),
        ...(errorText !== undefined && { errorText }),
      },
    ];
  }

  #streamOf(parentToolUseId: string | null): ContentStream {
    const known = this.#streams.get(parentToolUseId);
    if (known) return known;
    const stream = new ContentStream(parentToolUseId);
    this.#streams.set(parentToolUseId, stream);
    return stream;
  }
}
