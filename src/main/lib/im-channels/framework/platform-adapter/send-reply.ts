import { failedOutcome, sentOutcome } from './delivery-outcome.ts';
import type {
  DeliveryOutcome,
  DeliveryReceipt,
  FinalMessageRequest,
  LiveMessageRequest,
  ReplyContext,
} from '../plugins/reply-records.ts';
import { convertPresentation, type RenderedPresentation } from './convert-presentation.ts';

/** A reply, reduced to what the send operation of a runtime needs. */
export interface SendReplyParams extends Omit<RenderedPresentation, 'contentType'> {
  conversationId: string;
  /** True for one state of a reply that still grows. */
  isStreaming: boolean;
  /** True for the last message of a reply. */
  isFinal: boolean;
  replyContext?: ReplyContext;
  contentType?: 'tool-progress' | 'intermediate-text';
  /** The runtime sends plain text, not a card. */
  skipCard?: boolean;
  /** The agent's turn is over. */
  turnComplete?: boolean;
  forwardMode?: 'sync-relay';
  /** Names the message: all states of a growing reply and its last message have the same lane. */
  lane?: string;
  /** Stays the same when the message is sent again. */
  idempotencyKey?: string;
  sourceSubChatId?: string;
}

export interface ChannelSendResult {
  ok: boolean;
  /** The platform's id of the message. */
  messageId?: string;
  error?: string;
  /**
   * "pending_user_consent" if the recipient must first agree to receive the message, "partial_sent" if some files
   * were not sent.
   */
  status?: 'pending_user_consent' | 'partial_sent';
  /** With "partial_sent", the places of the files that were not sent. */
  failedMedia?: readonly number[];
}

export function toSendReplyParams(
  request: FinalMessageRequest | LiveMessageRequest,
  isStreaming: boolean,
  isFinal: boolean,
  isMarkdownCapable: boolean,
): SendReplyParams {
  const { target, presentation, deliveryHints = {}, logicalMessageId } = request;
  const { contentType, ...rendered } = convertPresentation(presentation, isMarkdownCapable);
  const { purpose, forcePlainText, turnComplete } = deliveryHints;
  return {
    ...rendered,
    conversationId: target.conversationId,
    isStreaming,
    isFinal,
    replyContext: target.opaqueRoute,
    contentType:
      contentType ?? (purpose === 'progress-narration' ? 'intermediate-text' : undefined),
    skipCard: forcePlainText,
    turnComplete: isFinal ? turnComplete : undefined,
    forwardMode: purpose === 'sync-relay' ? purpose : undefined,
    lane: 'lane' in request ? request.lane : logicalMessageId,
    idempotencyKey: request.idempotencyKey,
    sourceSubChatId: request.sourceSubChatId,
  };
}

/** `requestKey` identifies the request where the platform gives the message no id. */
export function toDeliveryOutcome(
  channelId: string,
  requestKey: string,
  { ok, messageId, error, status, failedMedia }: ChannelSendResult,
): DeliveryOutcome {
  if (!ok) {
    return failedOutcome('platform_send_failed', error ?? 'Channel message delivery failed');
  }
  const receipt: DeliveryReceipt = {
    channelId,
    platformMessageId: messageId ?? `transport-ack:${requestKey}`,
    timestamp: Date.now(),
  };
  switch (status) {
    case 'pending_user_consent':
      return { status: 'pending', receipts: [receipt], reason: status };
    case 'partial_sent': {
      const failure = {
        code: 'partial_media_delivery',
        message: 'Some media items were not delivered.',
        retryable: true,
      };
      return {
        status: 'partial_failed',
        receipts: [receipt],
        error: failure,
        retry: { strategy: 'retry-failed-parts' },
        ...(failedMedia && {
          parts: failedMedia.map((place) => ({
            partId: `media-${place + 1}`,
            status: 'failed' as const,
            receipts: [],
            error: failure,
          })),
        }),
      };
    }
    case undefined:
      return sentOutcome([receipt]);
  }
}
