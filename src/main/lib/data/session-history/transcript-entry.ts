import { interruptedCallText, stoppedCallText } from '#platform/agent-sdk/session/conversation.ts';
import { splitReminders } from '#platform/agent-sdk/reminder.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';

/** A message in the agent SDK's transcript of a session. */
export interface SdkTranscriptEntry {
  type: string;
  uuid?: string;
  parentUuid?: string | null;
  timestamp: string;
  /** True for an entry that the SDK generated. */
  isSynthetic?: boolean;
  origin?: { kind: string };
  /** The tool's complete result. `message` holds only the part that the model saw. */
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

/** Returns the text without the reminders that the host added for the model. */
export function withoutReminders(text: string): string {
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
      (block.type === 'text' &&
        !isInterruptionText(block.text) &&
        withoutReminders(block.text) !== ''),
  );
}

/** Returns whether the text is the SDK's placeholder for the result of an interrupted tool call. */
export function isInterruptionText(text: string): boolean {
  return [interruptedCallText, stoppedCallText].includes(text.trim());
}
