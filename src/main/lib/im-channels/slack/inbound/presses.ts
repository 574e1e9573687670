import type { PermissionAction } from '#shared/im-channels/channels.ts';
import { isDirectChannel, readChannelType } from '../conversations.ts';
import { replyActionId } from '../messages/block-kit.ts';
import { cardIdOf, permissionActionId } from '../messages/permission-cards.ts';
import type { SlackPress } from './incoming-events.ts';
import type { IngressDeps, SlackIngress } from './slack-ingress.ts';

/** Handles a press on a button: the answer to a permission card, or a reply that the agent has suggested. */
export async function handlePress(
  { actions, channel: { id: channel, name }, message, user: { id: userId } }: SlackPress,
  ingress: SlackIngress,
  { context, cards }: Pick<IngressDeps, 'context' | 'cards'>,
): Promise<void> {
  const { ts: messageTs, thread_ts: thread } = message;
  for (const { action_id: id, value: text, action_ts: ts } of actions) {
    if (id.startsWith(permissionActionId)) {
      const action = id.slice(permissionActionId.length) as PermissionAction;
      const cardId = cardIdOf(channel, messageTs);
      const conversationId = cards.getConversationId(cardId) ?? '';
      const press = { cardId, action, conversationId, userId };
      const isAccepted = context.run(() => context.handleCardPress(press));
      if (isAccepted) await cards.answer(cardId, action, userId);
      else await cards.refuse({ channel, user: userId, thread_ts: thread });
    } else if (id.startsWith(replyActionId) && text) {
      const type = readChannelType(name);
      // Elsewhere than in direct messages, the agent writes only in threads.
      const thread_ts = thread ?? (isDirectChannel(channel, type) ? undefined : messageTs);
      const written = { channel, channel_type: type, user: userId, text, ts, thread_ts };
      const read = await ingress.reader.read(written);
      await ingress.receive({ ...read, replyContext: { ...read.replyContext, messageTs } });
    }
  }
}
