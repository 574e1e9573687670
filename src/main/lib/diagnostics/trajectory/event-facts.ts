import { randomUUID } from 'node:crypto';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import { cutText } from '#shared/cut-text.ts';

/** A step of a turn, before it is encrypted. */
interface StepFact {
  eventType: string;
  sourceEventId: string;
  occurredAt: Date;
  body: Record<string, unknown>;
  /** Why `body.content` is there. */
  captureReasons: string[];
}

export interface OpenToolCall {
  name: string;
  parentToolUseId: string | null;
  startedAt: number;
  input?: unknown;
}

interface Options {
  now: number;
  allowContent: boolean;
}

const maxContentLength = 8000;

/** Returns the fact of an event, or undefined if the event is only a part of a later one. */
export function toTrajectoryFact(
  event: AgentTurnEvent,
  toolCalls: Map<string, OpenToolCall>,
  { now, allowContent }: Options,
): StepFact | undefined {
  const { type, turnId } = event;
  const build = (id: string, body: Record<string, unknown>, content?: unknown): StepFact => {
    const hasContent = allowContent && content !== undefined;
    return {
      eventType: type,
      // The events have no ids of their own.
      sourceEventId: [turnId, type, id].filter(Boolean).join(':'),
      occurredAt: new Date(now),
      body: { ...body, ...(hasContent && { content: shorten(content) }) },
      captureReasons: hasContent ? ['allowed'] : [],
    };
  };
  const finishCall = (callId: string, content?: unknown, facts = {}): StepFact => {
    const call = toolCalls.get(callId);
    toolCalls.delete(callId);
    return build(callId, { callId, ...describeCall(call, now), ...facts }, content);
  };

  switch (type) {
    case 'assistant.delta':
      return undefined;
    case 'tool.started':
    case 'tool.updated': {
      const { id, name, parentToolUseId, input } = event.call;
      const startedAt = toolCalls.get(id)?.startedAt ?? now;
      toolCalls.set(id, { name, parentToolUseId, startedAt, ...(allowContent && { input }) });
      return undefined;
    }
    case 'tool.completed': {
      const input = toolCalls.get(event.callId)?.input;
      return finishCall(event.callId, { input, result: event.result });
    }
    case 'tool.failed':
      // The error of a command is all of its output.
      return finishCall(event.callId, event.error, { length: event.error.length });
    case 'tool.cancelled':
      return finishCall(event.callId);
    case 'user.message': {
      const { text, fileReferences, annotations } = event.message;
      const counts = { fileCount: fileReferences.length, annotationCount: annotations.length };
      return build(event.messageId, { length: text.length, ...counts }, text);
    }
    case 'assistant.segment-finalized': {
      const { text } = event.segment;
      return build(event.segmentId, { length: text.length }, text);
    }
    case 'plan.updated': {
      const states = event.entries.map(({ status }) => status);
      // The plan changes several times in a turn, also within a millisecond.
      return build(randomUUID(), { states }, event.entries);
    }
    case 'form.available':
      return build(event.form.toolCallId, { callId: event.form.toolCallId });
    case 'turn.completed': {
      const { durationMs, resultViewComplete } = event;
      return build('', { durationMs, resultViewComplete });
    }
    case 'turn.failed':
      return build('', { descriptor: event.error.descriptor }, event.error.message);
    case 'turn.started':
    case 'turn.cancelled':
      return build('', {});
  }
}

/** Returns the fact of a tool call whose turn is over without its result. */
export function toUnfinishedCall(
  turnId: string,
  callId: string,
  call: OpenToolCall,
  now: number,
): StepFact {
  return {
    eventType: 'tool.unfinished',
    sourceEventId: `${turnId}:tool.unfinished:${callId}`,
    occurredAt: new Date(now),
    body: { callId, ...describeCall(call, now) },
    captureReasons: [],
  };
}

function describeCall(call: OpenToolCall | undefined, now: number): Record<string, unknown> {
  if (!call) return {};
  const { name, parentToolUseId, startedAt } = call;
  return { name, parentToolUseId, durationMs: now - startedAt };
}

function shorten(content: unknown): string {
  const text = typeof content === 'string' ? content : JSON.stringify(content);
  return cutText(text, maxContentLength);
}
