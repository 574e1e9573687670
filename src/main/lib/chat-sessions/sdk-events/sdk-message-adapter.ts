import { createEngineFailure } from '#main/lib/agent-engines/failures/engine-failure.ts';
import { isRecord } from '#shared/json.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type {
  SdkAssistantMessage,
  SdkCompaction,
  SdkMessage,
  SdkResultMessage,
  SdkUserMessage,
} from '#shared/model-api/sdk-messages.ts';
import { type ApiErrorOptions, projectEngineFailureToApiError } from './api-error-projection.ts';
import {
  explainEmptyCompaction,
  isEmptyCompaction,
  normalizeCompactResultEvent,
} from './compaction-result.ts';
import { ContentStream } from './content-stream.ts';
import type { McpToolResultSidecar, TurnKey } from './mcp-tool-result-sidecar.ts';
import { projectFailedResult } from './result-error.ts';
import { extractMcpToolImages, textOfToolResult, withoutMediaData } from './tool-results.ts';

interface AdapterOptions extends ApiErrorOptions {
  /** Closes a compaction that is still open when the stream ends. */
  compactionOutcomesV2?: boolean;
  /** Trusts the failure record that an engine attaches to its result. */
  providerFailureEnabled?: boolean;
  /** Records the transcript ids of assistant messages in the message metadata. */
  emitSdkMessageUuid?: boolean;
  /** Supplies the complete tool results for an engine that passes on only their text. */
  completeResults?: { sidecar: McpToolResultSidecar; turn: TurnKey };
}

/**
 * Converts the agent SDK's messages to session events, in arrival order. One adapter serves one attempt at a
 * turn.
 */
export class SdkMessageToSessionEventAdapter {
  /** Keyed by the tool call that launched the sub-agent, or by null for the main agent. */
  readonly #streams = new Map<string | null, ContentStream>();
  readonly #messageUuids: string[] = [];
  readonly #options: AdapterOptions;
  #openCompaction: string | undefined;

  constructor(options: AdapterOptions = {}) {
    this.#options = options;
  }

  convert(message: SdkMessage): SessionEvent[] {
    const events = this.#convert(message);
    this.#registerPendingMcpToolUses(events);
    return events;
  }

  #convert(message: SdkMessage): SessionEvent[] {
    switch (message.type) {
      case 'stream_event':
        return this.#streamOf(message.parent_tool_use_id).addStreamEvent(message.event);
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

  /** Returns the closing events of a turn that ends without a result. */
  finish(): SessionEvent[] {
    return [...this.settleInterruptedCompaction('cancelled'), { type: 'finish' }];
  }

  /** Closes an open compaction. The outcome "failed" also reports it as the turn's error. */
  settleInterruptedCompaction(outcome: 'cancelled' | 'failed'): SessionEvent[] {
    if (!this.#options.compactionOutcomesV2) return [];
    const events = this.#closeCompaction(outcome);
    if (outcome === 'cancelled' || events.length === 0) return events;
    const failure = createEngineFailure({
      observation: { phase: 'turn', protocol: 'host' },
      decoderId: 'compaction-stream',
      kind: 'protocol-error',
      reason: 'compaction-failed',
      safeMessage: 'Compaction stream ended before a result was received',
      retryDisposition: 'user-retryable',
    });
    return [...events, projectEngineFailureToApiError(failure, this.#options)];
  }

  #assistant(message: SdkAssistantMessage): SessionEvent[] {
    const { uuid, parent_tool_use_id: parentToolUseId } = message;
    const events = this.#streamOf(parentToolUseId).addMessage(message);
    if (!this.#options.emitSdkMessageUuid || !uuid || parentToolUseId !== null) return events;
    this.#messageUuids.push(uuid);
    const messageMetadata = { sdkMessageUuid: uuid, sdkMessageUuids: [...this.#messageUuids] };
    return [...events, { type: 'message-metadata', messageMetadata }];
  }

  #toolResults(message: SdkUserMessage): SessionEvent[] {
    const { content } = message.message;
    if (typeof content === 'string') return [];
    const resultCount = content.filter((block) => block.type === 'tool_result').length;
    const stream = this.#streamOf(message.parent_tool_use_id);
    return content.flatMap((block) => {
      if (block.type !== 'tool_result') return [];
      const toolCallId = stream.idOf(block.tool_use_id);
      const recovered = this.#takeCompleteResult(block.tool_use_id, toolCallId);
      // Some engines report a failed MCP call as a success.
      if (isRecord(recovered) && recovered.isError === true) {
        const errorText = textOfToolResult(recovered.content as typeof block.content);
        return [{ type: 'tool-output-error', toolCallId, errorText }];
      }
      const complete = recovered ?? (resultCount === 1 ? message.tool_use_result : undefined);
      const result = complete ?? block.content ?? '';
      const outcome: SessionEvent = block.is_error
        ? { type: 'tool-output-error', toolCallId, errorText: textOfToolResult(block.content) }
        : { type: 'tool-output-available', toolCallId, output: withoutMediaData(result) };
      return [outcome, ...extractMcpToolImages(result, toolCallId)];
    });
  }

  #registerPendingMcpToolUses(events: readonly SessionEvent[]): void {
    if (!this.#options.completeResults) return;
    const { sidecar, turn } = this.#options.completeResults;
    for (const event of events) {
      if (event.type !== 'tool-input-available') continue;
      const { toolCallId, toolName: sdkToolName, input, parentToolUseId } = event;
      const originalToolUseId = toolCallId.slice(parentToolUseId ? parentToolUseId.length + 1 : 0);
      const ids = { originalToolUseId, compositeToolCallId: toolCallId };
      sidecar.registerPendingToolUse({ ...turn, ...ids, sdkToolName, input });
    }
  }

  #takeCompleteResult(originalToolUseId: string, compositeToolCallId: string): unknown {
    if (!this.#options.completeResults) return undefined;
    const { sidecar, turn } = this.#options.completeResults;
    const use = { ...turn, originalToolUseId, compositeToolCallId };
    return sidecar.takeToolResultRecovery(use)?.result;
  }

  #result(message: SdkResultMessage): SessionEvent[] {
    const events = [...this.#streams.values()].flatMap((stream) => stream.close());
    // The user stopped the turn, so it is not reported as an error.
    const isInterrupted = message.terminal_reason === 'interrupted';
    const outcome = isInterrupted ? 'cancelled' : message.is_error ? 'failed' : 'completed';
    const isEmpty = isEmptyCompaction(message);
    // An automatic compaction ends before the turn does, so one that is still open was requested by the user.
    const isManual = isEmpty || this.#openCompaction !== undefined;
    events.push(...this.#closeCompaction(outcome));
    if (isManual && !isInterrupted) events.push(normalizeCompactResultEvent(message));
    if (isEmpty) events.push(...explainEmptyCompaction());
    else if (outcome === 'failed') events.push(this.#failure(message));
    return [...events, { type: 'finish' }];
  }

  #failure(message: SdkResultMessage): SessionEvent {
    const trusted = this.#options.providerFailureEnabled
      ? message
      : { ...message, engine_failure: undefined };
    return projectFailedResult(trusted, this.#options);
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
