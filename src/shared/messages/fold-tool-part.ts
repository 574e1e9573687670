import type { ToolPart } from './assistant-parts.ts';
import type { SessionEventOf } from './session-events.ts';

export type ToolPartEvent = SessionEventOf<
  | 'reasoning-delta'
  | 'tool-input-delta'
  | 'tool-input-available'
  | 'tool-output-available'
  | 'tool-output-error'
  | 'tool-call-metadata-updated'
  | 'tool-diff-available'
  | 'tool-terminal-available'
  | 'tool-image-available'
  | 'ask-user-question-result'
  | 'permission-result'
>;

export function openToolPart(
  call: Pick<
    SessionEventOf<'tool-input-start'>,
    'toolCallId' | 'toolName' | 'parentToolUseId' | 'display'
  >,
): ToolPart {
  return {
    type: `tool-${call.toolName}`,
    toolCallId: call.toolCallId,
    toolName: call.toolName,
    ...(call.parentToolUseId !== null && { parentToolUseId: call.parentToolUseId }),
    ...(call.display && { display: call.display }),
    state: 'input-streaming',
  };
}

/** Applies one event to a tool call's part. Deltas only concatenate strings, so their cost is constant. */
export function foldToolPart(part: ToolPart, event: ToolPartEvent): ToolPart {
  switch (event.type) {
    case 'reasoning-delta':
      return { ...part, input: { text: thinkingText(part) + event.delta } };
    case 'tool-input-delta':
      return { ...part, inputText: (part.inputText ?? '') + event.inputTextDelta };
    case 'tool-input-available':
      return withInput(event.display ? { ...part, display: event.display } : part, event.input);
    case 'tool-output-available': {
      const { errorText: _, ...rest } = part;
      return { ...rest, state: 'output-available', output: event.output };
    }
    case 'tool-output-error':
      return { ...part, state: 'output-error', errorText: event.errorText };
    case 'tool-call-metadata-updated':
      return { ...part, toolMetadata: event.metadata };
    case 'tool-diff-available':
      return { ...part, toolDiffs: upsertBy('path', part.toolDiffs, event.diff) };
    case 'tool-terminal-available':
      return {
        ...part,
        toolTerminals: upsertBy('terminalId', part.toolTerminals, event.terminal),
      };
    case 'tool-image-available': {
      const { imagePath: path, imageUrl: url, mediaType } = event;
      if (!path && !url) return part;
      const image = { ...(path ? { path } : { url }), mediaType };
      return { ...part, imagePaths: [...(part.imagePaths ?? []), image] };
    }
    case 'ask-user-question-result':
      return { ...part, answers: event.answers };
    case 'permission-result': {
      const { approved, message, isUnanswered } = event;
      const details = {
        ...(message !== undefined && { message }),
        ...(isUnanswered && { isUnanswered }),
      };
      return { ...part, permission: { approved, ...details } };
    }
  }
}

function thinkingText(part: ToolPart): string {
  const input = part.input as { text?: string } | undefined;
  return input?.text ?? '';
}

function withInput(part: ToolPart, input: unknown): ToolPart {
  const { inputText: _, ...rest } = part;
  // A sub-agent's text is complete on arrival; no output follows.
  if (part.toolName === 'TaskText') {
    return { ...rest, state: 'output-available', input, output: { completed: true } };
  }
  // An engine may correct the input of a call that has already ended.
  const state = part.state === 'input-streaming' ? 'input-available' : part.state;
  return { ...rest, state, input };
}

function upsertBy<Key extends string, Item extends Record<Key, unknown>>(
  key: Key,
  items: Item[] = [],
  item: Item,
): Item[] {
  const index = items.findIndex((other) => other[key] === item[key]);
  return index < 0 ? [...items, item] : items.with(index, item);
}
