import { failedOutcome, sentOutcome } from './delivery-outcome.ts';
import { registerPermissionCardDelivery } from './permission-card-deliveries.ts';
import type {
  DeliveryOutcome,
  FinalMessageRequest,
  PermissionPresentation,
  ReplyContext,
} from '../plugins/reply-records.ts';
import type { PermissionCard } from '../plugins/channel-plugin.ts';

export interface PermissionCardRequest extends Pick<
  PermissionPresentation,
  'title' | 'subject' | 'notes'
> {
  /** The id of the request. */
  toolUseId: string;
  conversationId: string;
  replyContext?: ReplyContext;
}

/** Returns the card, or null if none went out. Does not throw. */
export type SendPermissionCard = (request: PermissionCardRequest) => Promise<PermissionCard | null>;

/** Sends a permission request as a card, and remembers the card for the answer. */
export async function sendPermissionPresentation(
  channelId: string,
  { target }: Pick<FinalMessageRequest, 'target'>,
  presentation: PermissionPresentation,
  sendCard: SendPermissionCard,
): Promise<DeliveryOutcome> {
  const { requestId, title, subject, notes } = presentation;
  const { conversationId, opaqueRoute: replyContext } = target;
  const card = await sendCard({
    toolUseId: requestId,
    title,
    subject,
    notes,
    conversationId,
    replyContext,
  });
  if (!card) {
    return failedOutcome('permission_card_delivery_failed', 'Permission card delivery failed.');
  }
  registerPermissionCardDelivery(channelId, requestId, card);
  return sentOutcome([
    {
      channelId,
      platformMessageId: card.activityId ?? card.outTrackId,
      platformConversationId: conversationId,
      timestamp: Date.now(),
    },
  ]);
}
