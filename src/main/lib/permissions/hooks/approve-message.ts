import { replaceEditablePrompt } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { ClientApprovals } from './client-approvals.ts';

/** The message as the organisation lets it be sent; the very same when it changes nothing. */
export async function approveMessage<
  Message extends { prompt: string; userMessageParts?: UserMessagePart[] },
>(
  userMessageId: string,
  message: Message,
  approvePrompt: ClientApprovals['approvePrompt'],
): Promise<Message> {
  const prompt = await approvePrompt({ userMessageId, prompt: message.prompt });
  if (prompt === message.prompt) return message;
  // The text stands in the parts as well.
  const { userMessageParts: parts } = message;
  return { ...message, prompt, userMessageParts: parts && replaceEditablePrompt(parts, prompt) };
}
