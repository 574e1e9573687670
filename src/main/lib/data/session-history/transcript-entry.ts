import { interruptedCallText } from '#platform/agent-sdk/session/conversation.ts';
import { splitReminders } from '#platform/agent-sdk/reminder.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';

/** A message in the transcript that the agent SDK keeps of a session. */
export interface SdkTranscriptEntry {
  type: string;
  uuid?: string;
  parentUuid?: string | null;
  timestamp: string;
  /** Written by the SDK itself. */
  isSynthetic?: boolean;
  origin?: { kind: string };
  /** The complete result of a tool, of which `message` holds what the model has read. */
  tool_use_result?: unknown;
  message: {
    role: 'user' | 'assistant' | 'system';
    content: string | ContentBlock[];
    stop_reason?: string | null;
  };
}

const humanOrigins: readonly unknown[] = [undefined, 'human', 'bridge'];

export function contentBlocks({ message }: SdkTranscriptEntry): ContentBlock[] {
  const { content } = message;
  return typeof content === 'string' ? [{ type: 'text', text: content }] : content;
}

/** What somebody said in a text, without what the host has told the model beside it. */
export function spokenText(text: string): string {
  return splitReminders(text).said;
}

export function isHumanAuthoredSdkUserMessage(entry: SdkTranscriptEntry): boolean {
  const { message, isSynthetic, tool_use_result, origin } = entry;
  if (message.role !== 'user' || isSynthetic || tool_use_result !== undefined) return false;
  if (!humanOrigins.includes(origin?.kind)) return false;
  return contentBlocks(entry).some(
    (block) =>
      block.type === 'image' ||
      block.type === 'document' ||
      (block.type === 'text' && !isInterruptionText(block.text) && spokenText(block.text) !== ''),
  );
}

/** What the SDK writes in place of a result that never came. */
export function isInterruptionText(text: string): boolean {
  return text.trim() === interruptedCallText;
}
