import type { ReplyMedia } from '../framework/platform-adapter/convert-presentation.ts';
import type {
  DeliveryHints,
  FinalMessageRequest,
  LiveMessageRequest,
  Presentation,
  ReplyContext,
  ReplyTarget,
} from '../framework/plugins/reply-records.ts';

/** Whether a message is complete, or is one state of a message that still grows. */
export type RuntimeOperation = 'send-final' | 'update-live';

/** A message as a runtime with its own send routine takes it. */
export interface RuntimeDeliveryCommand extends DeliveryHints {
  operation: RuntimeOperation;
  logicalMessageId?: string;
  conversationId: string;
  target: ReplyTarget;
  presentation: Presentation;
  /** The presentation as text, for messages that the runtime does not render itself. */
  text: string;
  /** Present only for media presentations. */
  media?: ReplyMedia[];
  replyContext?: ReplyContext;
  sourceSubChatId?: string;
  /** Names the growing message, and `sequence` the order of its states. */
  lane?: string;
  sequence?: number;
}

/** What a runtime reports about a command. */
export interface PlatformSendAcknowledgement {
  /** Whether the platform took the message. */
  accepted: boolean;
  platformMessageId?: string;
  /** "pending" if the message is not delivered yet, "partial" if some of its parts failed. */
  state?: 'sent' | 'pending' | 'partial';
  error?: string;
}

export type DeliveryRequest = FinalMessageRequest | LiveMessageRequest;
