import { isRecord } from '#shared/json.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';
import {
  contentBlocks,
  isInterruptionText,
  type SdkTranscriptEntry,
  withoutReminders,
} from './transcript-entry.ts';
import { normalizeTranscriptImagePart, restoreLocalImageSources } from './transcript-images.ts';

/** The result of a tool call. A transcript stores it in the user entry that follows the call. */
export interface TranscriptToolResult {
  toolUseId: string;
  output: unknown;
  isError: boolean;
  interrupted: boolean;
}

export function readAssistantParts(entry: SdkTranscriptEntry): MessagePart[] {
  return contentBlocks(entry).flatMap((block, index): MessagePart[] => {
    switch (block.type) {
      case 'text':
        return block.text.trim() ? [{ type: 'text', text: block.text }] : [];
      case 'thinking':
        return [completedTextPart('Thinking', `${entry.uuid}-${index}`, block.thinking)];
      case 'tool_use': {
        const { id: toolCallId, name: toolName, input } = block;
        const state = 'input-available';
        return [{ type: `tool-${toolName}`, toolCallId, toolName, state, input }];
      }
      case 'redacted_thinking':
      case 'image':
      case 'document':
      case 'tool_result':
        return [];
    }
  });
}

export function readUserParts(entry: SdkTranscriptEntry): readonly MessagePart[] {
  const blocks = contentBlocks(entry);
  const parts = blocks.flatMap((block) => readUserPart(block) ?? []);
  return restoreLocalImageSources(parts, blocks.filter(({ type }) => type === 'image').length);
}

function readUserPart(block: ContentBlock): MessagePart | null {
  if (block.type === 'text') {
    const text = withoutReminders(block.text);
    return text ? { type: 'text', text } : null;
  }
  if (block.type !== 'document') return normalizeTranscriptImagePart(block);
  const { source, title } = block;
  const name = title ? { filename: title } : {};
  if (source.type === 'url') return { type: 'data-file', data: { url: source.url, ...name } };
  const base64Data =
    source.type === 'base64' ? source.data : Buffer.from(source.data).toString('base64');
  return { type: 'data-file', data: { base64Data, mediaType: source.media_type, ...name } };
}

export function readToolResults(entry: SdkTranscriptEntry): TranscriptToolResult[] {
  const results = contentBlocks(entry).filter((block) => block.type === 'tool_result');
  return results.map(({ tool_use_id: toolUseId, content = '', is_error: isError = false }) => ({
    toolUseId,
    output: (results.length === 1 ? entry.tool_use_result : undefined) ?? content,
    isError,
    interrupted: isInterruptionText(resultText(content)),
  }));
}

export function resultText(output: unknown): string {
  if (typeof output === 'string') return output;
  const blocks: unknown[] = Array.isArray(output) ? output : [];
  const texts = blocks.flatMap((block) =>
    isRecord(block) && typeof block.text === 'string' ? [block.text] : [],
  );
  return texts.length > 0 ? texts.join('\n') : JSON.stringify(output);
}

/** Converts a sub-agent's transcript to parts nested under the tool call that launched it. */
export function subagentMessagesToNestedParts(
  entries: readonly SdkTranscriptEntry[],
  parentToolUseId: string,
  runIndex: number,
): ToolPart[] {
  const answers = entries.filter(({ message }) => message.role === 'assistant');
  const nested: ToolPart[] = [];
  let texts = 0;
  for (const part of answers.flatMap(readAssistantParts)) {
    if (part.type === 'text') {
      const id = `${parentToolUseId}:subagent-text:${runIndex}:${texts++}`;
      nested.push({ ...completedTextPart('TaskText', id, part.text), parentToolUseId });
    } else if ('toolCallId' in part && part.type.startsWith('tool-')) {
      const { toolCallId, ...rest } = part as ToolPart;
      nested.push({ ...rest, toolCallId: `${parentToolUseId}:${toolCallId}`, parentToolUseId });
    }
  }
  return nested;
}

/** Builds a completed tool part, which is how thinking and sub-agent text are represented. */
function completedTextPart(
  toolName: 'Thinking' | 'TaskText',
  toolCallId: string,
  text: string,
): ToolPart {
  return {
    type: `tool-${toolName}`,
    toolCallId,
    toolName,
    state: 'output-available',
    input: { text },
    output: { completed: true },
  };
}
