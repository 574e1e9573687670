import type { AutoReplyPresentation, FinalMessageRequest } from '../plugins/reply-records.ts';
import type { AutoReplyContext } from './auto-reply.ts';

/** Rebuilds the context of an automatic reply, with the message that it answers, from its request. */
export function createAutoReplyContext(
  { target }: Pick<FinalMessageRequest, 'target'>,
  { status, currentTask, pendingMessages, source }: AutoReplyPresentation,
): AutoReplyContext {
  const { channelId, conversationId, conversationType, opaqueRoute: replyContext } = target;
  const inboundMessage = { ...source, channelId, conversationId, conversationType, replyContext };
  return { status, currentTask, pendingMessages, inboundMessage };
}
