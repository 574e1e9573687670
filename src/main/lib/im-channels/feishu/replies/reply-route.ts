import type { ReplyTarget } from '../../framework/plugins/reply-records.ts';
import type { FeishuTarget } from '../api/messages.ts';

/** What an answer needs to know of the message that it answers. */
export interface FeishuReplyContext extends Record<string, unknown> {
  chatId: string;
  /** Absent if the conversation is continued without a message of the user. */
  messageId?: string;
}

export function readFeishuTarget({ conversationId, opaqueRoute }: ReplyTarget): FeishuTarget {
  const { messageId } = (opaqueRoute ?? {}) as Partial<FeishuReplyContext>;
  return { chatId: conversationId, replyToMessageId: messageId };
}
