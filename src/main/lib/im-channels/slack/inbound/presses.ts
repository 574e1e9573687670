import type { PermissionAction } from '#shared/im-channels/channels.ts';
import { isDirectChannel, readChannelType } from '../conversations.ts';
import { replyActionId, showChosenReply, toMessageKey } from '../messages/block-kit.ts';
import { cardIdOf, permissionActionId } from '../messages/permission-cards.ts';
import { updateMessage } from '../messages/web-calls.ts';
import type { SlackPress } from './incoming-events.ts';
import type { IngressDeps, SlackIngress } from './slack-ingress.ts';

const rememberedChoices = 500;

/** Handles a press on a button: the answer to a permission card, or a reply that the agent has suggested. */
export async function handlePress(
  press: SlackPress,
  ingress: SlackIngress,
  deps: Pick<IngressDeps, 'context' | 'cards' | 'chosen' | 'client'>,
): Promise<void> {
  const { context, cards } = deps;
  const { channel, message, user } = press;
  for (const { action_id: id, value: label, action_ts: ts } of press.actions) {
    if (id.startsWith(permissionActionId)) {
      const action = id.slice(permissionActionId.length) as PermissionAction;
      const cardId = cardIdOf(channel.id, message.ts);
      const conversationId = cards.getConversationId(cardId) ?? '';
      const answer = { cardId, action, conversationId, userId: user.id };
      const isAccepted = context.run(() => context.handleCardPress(answer));
      if (isAccepted) await cards.answer(cardId, action, user.id);
      else await cards.refuse({ channel: channel.id, user: user.id, thread_ts: message.thread_ts });
    } else if (id.startsWith(replyActionId) && label) {
      await sendSuggestedReply(press, { label, ts }, ingress, deps);
    }
  }
}

/** Sends the reply once, however often its buttons are pressed, and shows in their place who has chosen it. */
async function sendSuggestedReply(
  { channel: { id: channel, name }, message, user: { id: userId } }: SlackPress,
  { label, ts }: { label: string; ts: string },
  ingress: SlackIngress,
  { context, client, chosen }: Pick<IngressDeps, 'context' | 'client' | 'chosen'>,
): Promise<void> {
  const { ts: messageTs, thread_ts: thread, text, blocks } = message;
  const key = toMessageKey(channel, messageTs);
  if (chosen.has(key)) return;
  const choice = { userId, label };
  chosen.set(key, choice);
  const [oldest] = chosen.keys();
  if (chosen.size > rememberedChoices) chosen.delete(oldest!);
  try {
    const type = readChannelType(name);
    // Elsewhere than in direct messages, the agent writes only in threads.
    const thread_ts = thread ?? (isDirectChannel(channel, type) ? undefined : messageTs);
    const written = { channel, channel_type: type, user: userId, text: label, ts, thread_ts };
    const read = await ingress.reader.read(written);
    const replyContext = { ...read.replyContext, messageTs };
    await ingress.receive({ ...read, form: 'press', replyContext });
  } catch (error) {
    // The buttons are still there, so the user can try again.
    chosen.delete(key);
    throw error;
  }
  const shown = { channel, ts: messageTs, text, blocks: showChosenReply(blocks, choice) };
  await updateMessage({ client, logger: context.log, signal: context.signal }, shown);
}
