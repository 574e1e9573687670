import { appendMessage } from '#main/lib/data/messages/message-writes.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { toUserMessage } from '#main/lib/data/turn-inputs/user-message.ts';
import {
  assertLocalFileAttachmentsCommitted,
  bindLocalFileAttachments,
} from '#main/lib/files/attachments/local-file-attachments.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';

/** Returns the input's parts, with its attached files bound to the message that it will become. */
export function toAttachingMessage(params: TurnInputParams) {
  const { chatId, subChatId, userMessageId: messageId } = params;
  const parts = bindLocalFileAttachments(toUserMessage(params).parts, { subChatId, messageId });
  return { chatId, subChatId, messageId, parts };
}

/** Appends an input to its conversation and commits its attachments. Call it inside a transaction. */
export function storeUserMessage(
  params: TurnInputParams,
  moreMetadata?: MessageMetadata,
): StoredMessage {
  const attaching = toAttachingMessage(params);
  const { chatId, subChatId, parts } = attaching;
  const { metadata, ...message } = toUserMessage(params);
  const stored = appendMessage({
    chatId,
    subChatId,
    message: { ...message, parts, metadata: { ...metadata, ...moreMetadata } },
  });
  assertLocalFileAttachmentsCommitted(attaching);
  return stored;
}
