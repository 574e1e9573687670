import { replaceEditablePrompt } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { ClientApprovals } from './client-approvals.ts';

/** Returns the message as the organisation has approved it, or the same object if nothing was changed. */
export async function approveMessage<
  Message extends { prompt: string; userMessageParts?: UserMessagePart[] },
>(
  userMessageId: string,
  message: Message,
  approvePrompt: ClientApprovals['approvePrompt'],
): Promise<Message> {
  const prompt = await approvePrompt({ userMessageId, prompt: message.prompt });
  if (prompt === message.prompt) return message;
  // The message parts hold a copy of the text.
  const { userMessageParts: parts } = message;
  return { ...message, prompt, userMessageParts: parts && replaceEditablePrompt(parts, prompt) };
}
