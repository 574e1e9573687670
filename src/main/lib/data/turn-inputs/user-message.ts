import type { MessageMetadata } from '#shared/messages/message.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { TurnInputParams } from './turn-input.ts';

interface UserMessage {
  id: string;
  role: 'user';
  parts: readonly UserMessagePart[];
  metadata?: MessageMetadata;
}

/** Converts an input to the user message that is stored and sent. */
export function toUserMessage(params: TurnInputParams): UserMessage {
  const { userMessageId: id, prompt, userMessageParts, userMessageMetadata: metadata } = params;
  const parts = userMessageParts ?? [{ type: 'text', text: prompt, literal: true }];
  return { id, role: 'user', parts, metadata };
}
