import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { cutText } from '#shared/cut-text.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';

const maxValueLength = 500;
const maxTextLength = 2000;

export function summarizeMessage({ id, role, parts, createdAt }: StoredMessage) {
  const calls = role === 'assistant' ? parts.filter(isToolPart) : [];
  const toolCalls = calls.filter(({ toolCallId }) => toolCallId).map(summarizeToolCall);
  return {
    id,
    role,
    text: shorten(textOf(parts), maxTextLength),
    createdAt: createdAt.toJSON() ?? '',
    ...(toolCalls.length > 0 && { toolCalls }),
  };
}

function summarizeToolCall(part: ToolPart) {
  const { type, toolName, toolCallId, state, input, output, errorText } = part;
  const hasOutput = state === 'output-available' && output !== undefined;
  return {
    toolName: toolName || type.replace(/^tool-/, '') || 'unknown',
    toolCallId,
    state: state || 'unknown',
    ...(input !== undefined && { input: shorten(input) }),
    ...(hasOutput && { output: shorten(output) }),
    ...(errorText && { errorText: shorten(errorText) }),
  };
}

export function textOf(parts: StoredMessage['parts']): string {
  return parts.flatMap((part) => (part.type === 'text' && part.text ? part.text : [])).join('\n');
}

/** Shortens a text, or the JSON of any other value. */
export function shorten(value: unknown, maxLength = maxValueLength): string {
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  return text.length > maxLength ? `${cutText(text, maxLength - 1)}…` : text;
}
