import type { InboundMessage } from '../framework/plugins/inbound-message.ts';
import { buildConversationId, isDirectChannel, readReplyContext } from './conversations.ts';

/**
 * Ties a slash command to the bot's first response. In a channel, that response opens the thread in which the agent
 * answers and the conversation continues.
 */
export function bindSlackSlashCommandToResponse(
  message: InboundMessage,
  responseTs: string,
): InboundMessage {
  const context = readReplyContext(message.replyContext);
  if (!context) return message;
  const { teamId, channelId } = context;
  const replyContext = { ...context, messageTs: responseTs, initialResponseTs: responseTs };
  const bound = { ...message, messageId: responseTs, replyContext };
  if (isDirectChannel(channelId, message.context?.channelType)) return bound;
  return {
    ...bound,
    conversationId: buildConversationId(teamId, channelId, responseTs),
    replyContext: { ...replyContext, threadTs: responseTs },
    context: { ...message.context, threadTs: responseTs },
  };
}
