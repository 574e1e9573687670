import type { LocalIdentityScope } from '../identity.ts';
import type { MessagePartsSnapshot } from '../messages/message-accumulator.ts';
import type { MessageMetadata, TaskStatus } from '../messages/message.ts';
import type { UserMessagePart } from '../messages/parts.ts';
import type { SessionEvent } from '../messages/session-events.ts';
import type { PendingInteraction } from './interactions.ts';
import type { TurnInputQueueSnapshot } from './turn-queue.ts';

/** Identifies the turn that an event belongs to. */
interface InTurn {
  chatId: string;
  subChatId: string;
  /** The turn's `hostTurnId`. */
  turnId: string;
}

/** A user message as it is stored when its turn starts. */
export interface StreamStartUserMessage {
  id: string;
  role: 'user';
  parts: UserMessagePart[];
  createdAt: string;
  metadata?: MessageMetadata;
}

export interface StreamSegmentStart extends InTurn {
  assistantMessageId: string;
  userMessages: StreamStartUserMessage[];
}

export interface StreamChunk extends InTurn {
  /** Grows with each chunk of the turn. `StreamingSnapshot` holds all chunks up to its own number. */
  sequence: number;
  /** Folded into the answer by `MessagePartProjectionAccumulator`; a snapshot replaces it. */
  chunk: SessionEvent | MessagePartsSnapshot;
}

export interface StreamComplete extends InTurn {
  assistantMessageId: string;
  taskStatus: TaskStatus;
  /** A page acknowledges this id once the user has seen the result. */
  eventId: string;
}

/** Reports a turn that could not start. A failure during the answer is a part of the answer instead. */
export interface StreamError {
  subChatId: string;
  /** The text to show to the user. */
  error: string;
  taskStatus: TaskStatus;
}

/** Announces the retry of a transient failure. */
export interface StreamRetry extends InTurn {
  phase: 'runtime_initialization' | 'model_request';
  nextAttempt: number;
  maxAttempts: number;
  retryDelayMs: number;
  /** The kind of failure. */
  errorCategory: string;
}

/** Tells pages to read the messages again, because they changed outside a running turn. */
export interface ChatMessagesInvalidated {
  subChatIds: string[];
  /** Asks for every conversation. It is refused, because an event must belong to one identity. */
  all?: boolean;
  reason: string;
}

/** The delivery state of the recent messages that were steered into a running turn. */
export interface SteerPresentationPage {
  subChatId: string;
  /** Grows with every change, so that a page can drop an event that arrives late. */
  version: number;
  deliveries: { messageId: string; delivery: Record<string, unknown> }[];
}

export interface InteractionsChanged {
  subChatId: string;
  /** All open interactions, oldest first. */
  pendingInteractions: PendingInteraction[];
}

/** The payloads of the conversation events that every window receives, by channel. */
export interface ChatWindowPayloads {
  'chat:stream-segment-start': StreamSegmentStart;
  'chat:stream-chunk': StreamChunk;
  'chat:stream-complete': StreamComplete;
  'chat:stream-error': StreamError;
  'chat:stream-retry': StreamRetry;
  'chat:title-updated': { chatId: string; subChatId: string; title: string };
  'chat:messages-invalidated': ChatMessagesInvalidated;
  'chat:queue-changed': TurnInputQueueSnapshot;
  'chat:steer-presentation': SteerPresentationPage;
  'chat:interactions-changed': InteractionsChanged;
  /** The service no longer knows a turn's model, so the list that the page shows is out of date. */
  'models:refresh-requested': { reason: 'invalid-model'; model?: string; subChatId: string };
}

/** The events as pages receive them, with the identity that owns the conversation. */
export type ChatWindowEvents = {
  [Channel in keyof ChatWindowPayloads]: ChatWindowPayloads[Channel] & {
    identityScope: LocalIdentityScope;
  };
};

/** Maps the listener methods of `desktopApi` to their channels. */
export const chatWindowEventMembers = {
  onChatStreamSegmentStart: 'chat:stream-segment-start',
  onChatStreamChunk: 'chat:stream-chunk',
  onChatStreamComplete: 'chat:stream-complete',
  onChatStreamError: 'chat:stream-error',
  onChatStreamRetry: 'chat:stream-retry',
  onChatTitleUpdated: 'chat:title-updated',
  onChatMessagesInvalidated: 'chat:messages-invalidated',
  onChatQueueChanged: 'chat:queue-changed',
  onChatSteerPresentation: 'chat:steer-presentation',
  onChatInteractionsChanged: 'chat:interactions-changed',
  onModelListRefreshRequested: 'models:refresh-requested',
} as const satisfies Record<string, keyof ChatWindowEvents>;

/** The answer that is being written, for a page that opens or reloads in the middle of it. */
export interface StreamingSnapshot extends InTurn, Omit<MessagePartsSnapshot, 'type'> {
  identityScope?: LocalIdentityScope;
  assistantMessageId: string;
  status: 'streaming';
  sequence: number;
  pendingInteractions: PendingInteraction[];
}
