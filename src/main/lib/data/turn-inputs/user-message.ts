import { annotationInputToMessageParts } from '#shared/messages/annotations/input.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { TurnInputParams } from './turn-input.ts';

interface UserMessage {
  id: string;
  role: 'user';
  parts: readonly UserMessagePart[];
  metadata?: MessageMetadata;
}

/** Converts an input to the user message that is stored and sent. Approved annotations are kept exactly. */
export function toUserMessage(params: TurnInputParams): UserMessage {
  const { userMessageId: id, prompt, userMessageParts, annotationInput } = params;
  const metadata = params.userMessageMetadata;
  if (!annotationInput) {
    const parts = userMessageParts ?? [{ type: 'text', text: prompt, literal: true }];
    return { id, role: 'user', parts, metadata };
  }
  const parts = annotationInputToMessageParts(annotationInput, userMessageParts);
  return { id, role: 'user', parts, metadata: { ...metadata, annotationInput } };
}
