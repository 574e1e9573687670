import type { ForkExecution } from '#shared/chats/fork-checkpoint.ts';
import type {
  AgentTurnEvent,
  TurnError,
  TurnToolCall,
} from '#shared/chat-session/agent-turn-events.ts';
import type { StreamStartUserMessage } from '#shared/chat-session/window-events.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { SessionEvent, SessionEventOf } from '#shared/messages/session-events.ts';
import { collectTurnAnnotations } from './annotation-readers.ts';
import {
  cloneTextContentBlock,
  collectUserFileReferences,
  toPlanEntries,
} from './event-readers.ts';

const todoToolName = 'TodoWrite';

/** Converts the session events of one turn to agent turn events. It returns nothing after the terminal event. */
export class ChatSessionToAgentTurnEventAdapter {
  readonly turnId: string;
  assistantMessageId: string | undefined;
  /** The engine session whose transcript holds the turn. */
  sdkSessionId: string | undefined;
  readonly #execution: ForkExecution | undefined;
  readonly #startedAt = Date.now();
  readonly #openSegments = new Map<string, string>();
  readonly #finalizedSegments: { id: string; text: string }[] = [];
  readonly #openCalls = new Set<string>();
  #sdkAssistantMessageId: string | undefined;
  #isTerminal = false;

  constructor(turnId: string, execution?: ForkExecution) {
    this.#execution = execution;
    this.turnId = turnId;
  }

  userMessage({ id, parts, createdAt }: StreamStartUserMessage): AgentTurnEvent[] {
    if (this.#isTerminal) return [];
    const message = {
      text: getUserMessageText(parts, 'markdown'),
      createdAt,
      fileReferences: collectUserFileReferences(parts),
      annotations: collectTurnAnnotations(parts),
    };
    return [{ type: 'user.message', turnId: this.turnId, messageId: id, message }];
  }

  consume(event: SessionEvent): AgentTurnEvent[] {
    if (this.#isTerminal) return [];
    if (event.type === 'text-delta') return [this.#appendText(event)];
    if (event.type === 'text-end') return this.#finalizeSegment(event.id);
    if (event.type === 'tool-input-start' || event.type === 'tool-input-available') {
      return this.#updateCall(event);
    }
    if (event.type === 'tool-output-available' || event.type === 'tool-output-error') {
      return this.#finishCall(event);
    }
    if (event.type === 'message-metadata') {
      const { sdkMessageUuid } = event.messageMetadata;
      if (typeof sdkMessageUuid === 'string') this.#sdkAssistantMessageId = sdkMessageUuid;
    }
    return [];
  }

  /** Ends the turn. Without `finalText`, the finalised segments are joined by blank lines. */
  complete(finalText?: string): AgentTurnEvent[] {
    const isIncomplete = this.#openSegments.size > 0 || this.#openCalls.size > 0;
    return this.#terminate(() => {
      const { assistantMessageId: messageId, sdkSessionId } = this;
      const sdkAssistantMessageId = this.#sdkAssistantMessageId;
      const transcript = sdkSessionId &&
        sdkAssistantMessageId && { sdkSessionId, sdkAssistantMessageId };
      const finalTextId = isIncomplete ? undefined : this.#finalizedSegments.at(-1)?.id;
      return {
        type: 'turn.completed',
        turnId: this.turnId,
        finalText: finalText ?? this.#finalizedSegments.map(({ text }) => text).join('\n\n'),
        durationMs: Date.now() - this.#startedAt,
        ...(messageId && {
          forkCheckpoint: {
            messageId,
            ...transcript,
            ...(this.#execution && { execution: this.#execution }),
          },
        }),
        ...(finalTextId && { finalTextId }),
        ...(isIncomplete && { resultViewComplete: false }),
      };
    });
  }

  fail(error: TurnError): AgentTurnEvent[] {
    return this.#terminate(() => ({ type: 'turn.failed', turnId: this.turnId, error }));
  }

  cancel(): AgentTurnEvent[] {
    return this.#terminate(() => ({ type: 'turn.cancelled', turnId: this.turnId }));
  }

  /** Closes the open segments and tool calls first, so that no consumer shows them as still running. */
  #terminate(buildTerminalEvent: () => AgentTurnEvent): AgentTurnEvent[] {
    if (this.#isTerminal) return [];
    this.#isTerminal = true;
    const { turnId } = this;
    const segments = [...this.#openSegments.keys()].flatMap((id) => this.#finalizeSegment(id));
    const calls = [...this.#openCalls].map((callId): AgentTurnEvent => {
      return { type: 'tool.cancelled', turnId, callId };
    });
    return [...segments, ...calls, buildTerminalEvent()];
  }

  #appendText({ id, delta, contentBlock }: SessionEventOf<'text-delta'>): AgentTurnEvent {
    this.#openSegments.set(id, (this.#openSegments.get(id) ?? '') + delta);
    return {
      type: 'assistant.delta',
      turnId: this.turnId,
      segmentId: id,
      text: delta,
      ...(contentBlock && { contentBlock: cloneTextContentBlock(contentBlock) }),
    };
  }

  #finalizeSegment(segmentId: string): AgentTurnEvent[] {
    const text = this.#openSegments.get(segmentId);
    this.#openSegments.delete(segmentId);
    if (!text) return [];
    this.#finalizedSegments.push({ id: segmentId, text });
    const { turnId } = this;
    return [{ type: 'assistant.segment-finalized', turnId, segmentId, segment: { text } }];
  }

  #updateCall(
    event: SessionEventOf<'tool-input-start' | 'tool-input-available'>,
  ): AgentTurnEvent[] {
    const { turnId } = this;
    const { toolCallId: id, toolName: name, parentToolUseId, display } = event;
    const common = { id, name, parentToolUseId, ...(display && { display }) };
    const call: TurnToolCall =
      event.type === 'tool-input-start'
        ? { ...common, state: 'input-streaming' }
        : { ...common, state: 'input-available', input: event.input };
    const type = this.#openCalls.has(id) ? 'tool.updated' : 'tool.started';
    this.#openCalls.add(id);
    const events: AgentTurnEvent[] = [{ type, turnId, call }];
    // A sub-agent's text is complete on arrival; no output follows.
    if (name === 'TaskText') {
      this.#openCalls.delete(id);
      events.push({ type: 'tool.completed', turnId, callId: id, result: { completed: true } });
    }
    if (name === todoToolName && call.state === 'input-available' && parentToolUseId === null) {
      events.push({ type: 'plan.updated', turnId, entries: toPlanEntries(call.input) });
    }
    return events;
  }

  #finishCall(
    event: SessionEventOf<'tool-output-available' | 'tool-output-error'>,
  ): AgentTurnEvent[] {
    const { turnId } = this;
    const { toolCallId: callId } = event;
    // Consumers know only the calls that were announced.
    if (!this.#openCalls.delete(callId)) return [];
    if (event.type === 'tool-output-error') {
      return [{ type: 'tool.failed', turnId, callId, error: event.errorText }];
    }
    return [{ type: 'tool.completed', turnId, callId, result: event.output }];
  }
}
