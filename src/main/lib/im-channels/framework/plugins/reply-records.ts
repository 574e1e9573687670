import type { OutsideApproval } from '#main/lib/security/outside-approval.ts';
import type {
  ChannelMediaType,
  ConversationType,
  PermissionAction,
} from '#shared/im-channels/channels.ts';
import type { InboundContent, InboundMention, InboundSender } from './inbound-message.ts';
import type { RichTextDocument } from './rich-text.ts';

/** What a platform's runtime needs to answer in a conversation. Only the channel's plugin reads it. */
export type ReplyContext = Record<string, unknown>;

export interface ReplyTarget {
  channelId: string;
  conversationId: string;
  conversationType: ConversationType;
  opaqueRoute?: ReplyContext;
}

export interface MediaPresentationItem {
  id: string;
  mediaType: ChannelMediaType;
  source: { kind: 'local-file'; path: string } | { kind: 'remote'; url: string };
  fileName?: string;
  mimeType?: string;
}

/** What a tool does, for channels that show it in words. */
export type ToolAction =
  | 'execute-command'
  | 'search-web'
  | 'fetch-web'
  | 'read-file'
  | 'write-file'
  | 'edit-file'
  | 'search-files'
  | 'run-tool';

export interface ToolProgressStep {
  toolName: string;
  toolCallId?: string;
  action?: ToolAction;
  /** A description without credentials or paths of the home directory. */
  safeDetail?: string;
  state?: 'running' | 'completed' | 'failed';
}

/** A message that waits or runs, as an automatic reply describes it. */
export interface PendingMessageSummary {
  text: string;
  senderName: string;
  hasImage: boolean;
  hasFile: boolean;
}

export interface AutoReplyState {
  status: 'processing' | 'queued';
  currentTask: (PendingMessageSummary & { elapsedSeconds: number }) | null;
  pendingMessages: PendingMessageSummary[];
}

/** The facts of the message that an automatic reply answers. */
export interface AutoReplySource {
  messageId: string;
  timestamp: number;
  conversationName?: string;
  sender: InboundSender;
  content: InboundContent;
  mentions?: InboundMention[];
  context?: Record<string, unknown>;
}

export interface PermissionPresentation extends OutsideApproval {
  kind: 'permission';
  /** The id of the tool call that asks. */
  requestId: string;
  actions: { id: PermissionAction; label: string; style: 'primary' | 'danger' | 'default' }[];
}

export type ToolProgressPresentation = {
  kind: 'tool-progress';
  /** "running" while the latest tool runs. */
  status: string;
  steps: ToolProgressStep[];
};

export type AutoReplyPresentation = AutoReplyState & {
  kind: 'auto-reply';
  source: AutoReplySource;
};

/** What a message shows. */
export type Presentation =
  | { kind: 'text'; text: string }
  | { kind: 'markdown'; markdown: string; plainTextFallback: string }
  | { kind: 'rich-text'; document: RichTextDocument }
  | { kind: 'media'; caption?: string; items: MediaPresentationItem[] }
  | ToolProgressPresentation
  | PermissionPresentation
  | AutoReplyPresentation
  | { kind: 'question'; title: string; options: { label: string }[] }
  | { kind: 'error'; title: string; description: string };

export interface DeliveryHints {
  /**
   * "system" for notices and questions, "progress-narration" for text between tool calls, "sync-relay" for messages
   * that the user wrote in the desktop window.
   */
  purpose?: 'system' | 'progress-narration' | 'sync-relay';
  /** Send a plain message, never a card. */
  forcePlainText?: boolean;
  /** On a final message: the agent's turn is over. */
  turnComplete?: boolean;
}

/** A message into a conversation. */
export interface FinalMessageRequest {
  target: ReplyTarget;
  presentation: Presentation;
  /** The same message sent again keeps its id. */
  logicalMessageId?: string;
  /** By this key a plugin recognises a repeated send. */
  idempotencyKey?: string;
  deliveryHints?: DeliveryHints;
  sourceSubChatId?: string;
}

/** One state of a message that grows while the agent writes. The lane names the message, the sequence its order. */
export interface LiveMessageRequest extends FinalMessageRequest {
  lane: string;
  sequence: number;
}

export const DELIVERY_STATUSES = [
  'sent',
  'pending',
  'partial_failed',
  'failed',
  'suppressed',
] as const;

export interface DeliveryReceipt {
  channelId: string;
  platformMessageId: string;
  platformConversationId?: string;
  partId?: string;
  /** In milliseconds. */
  timestamp: number;
  /** The platform accepted the message without confirming it. */
  deliveryStatus?: 'unconfirmed';
}

export interface DeliveryError {
  code: string;
  message: string;
  retryable: boolean;
}

/** What became of a message. */
export interface DeliveryOutcome {
  status: (typeof DELIVERY_STATUSES)[number];
  receipts: DeliveryReceipt[];
  error?: DeliveryError;
  retry?: { strategy: 'retry-all' | 'retry-failed-parts' | 'none' };
  /** Why the message is pending or was suppressed. */
  reason?: string;
  parts?: {
    partId: string;
    status: (typeof DELIVERY_STATUSES)[number];
    receipts: DeliveryReceipt[];
    error?: DeliveryError;
  }[];
}
