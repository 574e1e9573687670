import type { LocalIdentityScope } from '../identity.ts';
import type { MessagePartsSnapshot } from '../messages/message-accumulator.ts';
import type { MessageMetadata, TaskStatus } from '../messages/message.ts';
import type { UserMessagePart } from '../messages/parts.ts';
import type { SessionEvent } from '../messages/session-events.ts';
import type { PendingInteraction } from './interactions.ts';
import type { TurnInputQueueSnapshot } from './turn-queue.ts';

/** One answer of the agent, from the message that it answers to its end. */
interface InTurn {
  chatId: string;
  subChatId: string;
  /** The host's name of the turn. */
  turnId: string;
}

/** A user message as it stands in the database when its turn begins. */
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
  /** By which a page says that the user has seen the result. */
  eventId: string;
}

/** A turn that did not come to an answer. What failed while answering is a part of the answer itself. */
export interface StreamError {
  subChatId: string;
  /** For the user. */
  error: string;
  taskStatus: TaskStatus;
}

/** Something has failed in a way that may pass, and is about to be tried again. */
export interface StreamRetry extends InTurn {
  phase: 'runtime_initialization' | 'model_request';
  nextAttempt: number;
  maxAttempts: number;
  retryDelayMs: number;
  /** The kind of failure. */
  errorCategory: string;
}

/** Messages in the database have changed by other ways than a running turn: read them again. */
export interface ChatMessagesInvalidated {
  subChatIds: string[];
  reason: string;
}

export interface InteractionsChanged {
  subChatId: string;
  /** All that are open now, the oldest first. */
  pendingInteractions: PendingInteraction[];
}

/** What the main process tells every window of the conversations, by channel. */
export interface ChatWindowPayloads {
  'chat:stream-segment-start': StreamSegmentStart;
  'chat:stream-chunk': StreamChunk;
  'chat:stream-complete': StreamComplete;
  'chat:stream-error': StreamError;
  'chat:stream-retry': StreamRetry;
  'chat:title-updated': { chatId: string; subChatId: string; title: string };
  'chat:messages-invalidated': ChatMessagesInvalidated;
  'chat:queue-changed': TurnInputQueueSnapshot;
  'chat:interactions-changed': InteractionsChanged;
}

/** As they arrive: with the identity whose conversations they are about. */
export type ChatWindowEvents = {
  [Channel in keyof ChatWindowPayloads]: ChatWindowPayloads[Channel] & {
    identityScope: LocalIdentityScope;
  };
};

/** The members of `desktopApi` that hear them. */
export const chatWindowEventMembers = {
  onChatStreamSegmentStart: 'chat:stream-segment-start',
  onChatStreamChunk: 'chat:stream-chunk',
  onChatStreamComplete: 'chat:stream-complete',
  onChatStreamError: 'chat:stream-error',
  onChatStreamRetry: 'chat:stream-retry',
  onChatTitleUpdated: 'chat:title-updated',
  onChatMessagesInvalidated: 'chat:messages-invalidated',
  onChatQueueChanged: 'chat:queue-changed',
  onChatInteractionsChanged: 'chat:interactions-changed',
} as const satisfies Record<string, keyof ChatWindowEvents>;

/** The answer that is being written, for a page that opens or reloads in the middle of it. */
export interface StreamingSnapshot extends InTurn, Omit<MessagePartsSnapshot, 'type'> {
  assistantMessageId: string;
  status: 'streaming';
  sequence: number;
  pendingInteractions: PendingInteraction[];
}
