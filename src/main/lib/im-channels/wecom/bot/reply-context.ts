import type { ReplyContext } from '../../framework/plugins/reply-records.ts';
import type { WsFrameHeaders } from './bot-client.ts';

/** Where an answer goes: to the message's own stream as long as WeCom accepts it, and else to the conversation. */
export interface WecomReplyContext extends ReplyContext {
  /** The group. Absent in a direct conversation. */
  chatId?: string;
  fromUserId: string;
  /** The headers of the message's frame, by which WeCom recognises the answers to it. */
  _wsFrame?: WsFrameHeaders;
  _streamId?: string;
}

/** Reads a reply context that has been stored meanwhile. */
export function readReplyContext(context: ReplyContext | undefined): {
  conversationId?: string;
  frame?: WsFrameHeaders;
  streamId?: string;
} {
  const {
    chatId,
    fromUserId,
    _wsFrame: frame,
    _streamId: streamId,
  } = (context ?? {}) as Partial<WecomReplyContext>;
  return { conversationId: chatId || fromUserId, frame, streamId };
}
