import { failedOutcome, sentOutcome } from '../framework/platform-adapter/delivery-outcome.ts';
import type { DeliveryOutcome, DeliveryReceipt } from '../framework/plugins/reply-records.ts';
import type { PlatformSendAcknowledgement } from './runtime-delivery-command.ts';

export function toDeliveryOutcome(
  channelId: string,
  logicalMessageId: string,
  conversationId: string,
  acknowledgement: PlatformSendAcknowledgement,
): DeliveryOutcome {
  const { accepted, platformMessageId, state, error } = acknowledgement;
  if (!accepted) {
    return failedOutcome('platform_send_failed', error ?? 'Channel message delivery failed');
  }
  const receipt: DeliveryReceipt = {
    channelId,
    platformMessageId: platformMessageId ?? `transport-ack:${logicalMessageId}`,
    platformConversationId: conversationId,
    timestamp: Date.now(),
  };
  if (state === 'pending') {
    return { status: 'pending', receipts: [receipt], reason: 'platform_delivery_pending' };
  }
  if (state === 'partial') {
    return {
      status: 'partial_failed',
      receipts: [receipt],
      error: {
        code: 'partial_platform_delivery',
        message: error ?? 'Some message parts were not delivered.',
        retryable: true,
      },
      retry: { strategy: 'retry-failed-parts' },
    };
  }
  return sentOutcome([receipt]);
}
