import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import type { StreamingSnapshot } from '#shared/chat-session/window-events.ts';
import type { MessageMetadata, TaskStatus } from '#shared/messages/message.ts';
import type { MessagePart, UserMessagePart } from '#shared/messages/parts.ts';
import type { ConversationEvent } from './conversation-source.ts';

interface Answer {
  turnId: string;
  answerId: string;
}

interface GrownAnswer extends Answer {
  parts: readonly MessagePart[];
  metadata?: MessageMetadata;
}

/** Describes how the answers of a conversation grow, for a source that always has their whole content. */
export class AnswerEvents {
  readonly #place: { chatId: string; subChatId: string };
  /** The number of the last chunk of the running answer. */
  #sequence = 0;

  constructor(place: { chatId: string; subChatId: string }) {
    this.#place = place;
  }

  start(
    { turnId, answerId }: Answer,
    questions: readonly Pick<StoredMessage, 'id' | 'parts' | 'createdAt'>[],
  ): ConversationEvent {
    this.#sequence = 0;
    const userMessages = questions.map(({ id, parts, createdAt }) => ({
      id,
      role: 'user' as const,
      parts: parts as UserMessagePart[],
      createdAt: createdAt.toISOString(),
    }));
    const event = { ...this.#place, turnId, assistantMessageId: answerId, userMessages };
    return { channel: 'chat:stream-segment-start', event };
  }

  /** The view replaces the answer's parts, and draws only those that are new objects. */
  write({ turnId, parts, metadata = {} }: GrownAnswer): ConversationEvent {
    this.#sequence += 1;
    const chunk = {
      type: 'message-parts-snapshot' as const,
      parts,
      currentTextAcc: '',
      messageMetadata: metadata,
    };
    const event = { ...this.#place, turnId, sequence: this.#sequence, chunk };
    return { channel: 'chat:stream-chunk', event };
  }

  complete({ turnId, answerId }: Answer, taskStatus: TaskStatus = 'completed'): ConversationEvent {
    const event = {
      ...this.#place,
      turnId,
      assistantMessageId: answerId,
      taskStatus,
      eventId: turnId,
    };
    return { channel: 'chat:stream-complete', event };
  }

  /** Returns the answer as it is after the last chunk. */
  toSnapshot(
    { turnId, answerId, parts, metadata = {} }: GrownAnswer,
    pendingInteractions: PendingInteraction[] = [],
  ): StreamingSnapshot {
    return {
      ...this.#place,
      turnId,
      assistantMessageId: answerId,
      status: 'streaming',
      sequence: this.#sequence,
      parts,
      currentTextAcc: '',
      messageMetadata: metadata,
      pendingInteractions,
    };
  }
}
