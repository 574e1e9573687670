import { toTrimmedText as text } from '#shared/json.ts';
import type { BindingKey } from '../plugins/channel-plugin.ts';
import type { InboundMessage } from '../plugins/inbound-message.ts';

/** Returns the key of a channel in Microsoft Teams. Its threads are conversations of their own but share the key. */
export function resolveTeamsChannelKey(
  message: Pick<InboundMessage, 'channelId' | 'conversationId' | 'conversationType' | 'context'>,
): BindingKey | undefined {
  const { tenantId, teamId, channelId, channelMembershipType } = message.context ?? {};
  const isChannel = message.channelId === 'msteams' && message.conversationType === 'group';
  if (!isChannel || !text(teamId) || !text(channelId)) return undefined;
  if (channelMembershipType !== 'shared') {
    return { bindingKey: text(channelId), kind: 'channelId' };
  }
  return {
    bindingKey: `${text(tenantId) || 'unknown'}::${message.conversationId}`,
    kind: 'tenantConversationId',
  };
}
