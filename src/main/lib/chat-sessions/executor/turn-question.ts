import { writeTransaction } from '#main/lib/data/db/database.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { appendMessage, deleteMessagesAfter } from '#main/lib/data/messages/message-writes.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { toUserMessage } from '#main/lib/data/turn-inputs/user-message.ts';
import type { StreamStartUserMessage } from '#shared/chat-session/window-events.ts';
import { assertAnnotationMessageIdentity } from '#shared/messages/annotations/input.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';

export interface Question {
  message: StoredMessage;
  /** It was asked before. The answer that it got is gone. */
  isRepeated: boolean;
}

/**
 * Moves an input from the queue into the history, where it becomes the user's message. It is in exactly one
 * of the two whenever the application dies.
 */
export function storeQuestion(
  params: TurnInputParams,
  markConsumed: (inputId: string) => void,
): Question {
  const { chatId, subChatId, userMessageId, annotationInput } = params;
  return writeTransaction(() => {
    const known = getMessageById(subChatId, userMessageId);
    if (annotationInput) assertAnnotationMessageIdentity(known, annotationInput);
    if (known) deleteMessagesAfter(subChatId, known.sequence);
    const message = known ?? appendMessage({ chatId, subChatId, message: toUserMessage(params) });
    markConsumed(userMessageId);
    return { message, isRepeated: known !== undefined };
  });
}

export function toStreamStartUserMessage(message: StoredMessage): StreamStartUserMessage {
  const { id, parts, createdAt, metadata } = message;
  return {
    id,
    role: 'user',
    parts: parts as UserMessagePart[],
    createdAt: createdAt.toISOString(),
    metadata,
  };
}
