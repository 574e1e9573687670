import { updateChatTaskStatus } from '#main/lib/data/chats/chat-records.ts';
import type {
  StreamingSnapshot,
  StreamStartUserMessage,
} from '#shared/chat-session/window-events.ts';
import type { MessageStatus, TaskStatus } from '#shared/messages/message.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { IdentityCompletions } from '../fan-out/identity-completions.ts';
import { TurnStream } from '../fan-out/turn-stream.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import {
  SessionMessageTurnProjector,
  type TurnProjectorDependencies,
} from '../projection/turn-projector.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import { updateSessionRecord } from './session-record.ts';

export interface AnswerReaders extends TurnProjectorDependencies {
  windows: Pick<ChatWindowBroadcast, 'broadcastToAllWindows'>;
  completions: Pick<IdentityCompletions, 'add'>;
}

/** The assistant's message of a turn while it is written: into the database and to the windows. */
export class TurnAnswer {
  readonly stream: TurnStream;
  readonly #turn: RunningTurn;
  readonly #readers: AnswerReaders;
  readonly #projector: SessionMessageTurnProjector;
  #hasFailed = false;

  constructor(turn: RunningTurn, readers: AnswerReaders) {
    this.#turn = turn;
    this.#readers = readers;
    const { chatId, subChatId, hostTurnId, assistantMessageId, identityScope } = turn;
    this.stream = new TurnStream({
      turn: { chatId, subChatId, turnId: hostTurnId, assistantMessageId },
      windows: readers.windows,
    });
    this.#projector = new SessionMessageTurnProjector(
      { chatId, subChatId, assistantMessageId, identityScope, presentationId: hostTurnId },
      readers,
    );
  }

  begin(userMessages: StreamStartUserMessage[]): void {
    // Stored at once, so that an answer that was cut off before its first word is seen as one.
    this.#projector.flushAssistantSnapshot();
    const { chatId, subChatId, assistantMessageId } = this.#turn;
    updateSessionRecord(subChatId, { streamId: assistantMessageId });
    updateChatTaskStatus(chatId, 'running');
    this.#turn.readAnswer = () => this.#getSnapshot();
    this.stream.broadcastStreamSegmentStart(userMessages);
  }

  write(events: readonly SessionEvent[]): void {
    for (const event of events) {
      // A single tool call that failed is the agent's business, and the turn goes on.
      if (event.type === 'api-error' && event.toolCallId === undefined) this.#hasFailed = true;
      this.#projector.project(event);
      this.stream.push(event);
    }
  }

  /** Stores the message as it stays, then tells the windows. */
  end(): void {
    const [status, taskStatus] = this.#outcome();
    this.#projector.flushAssistantSnapshot(status, taskStatus);
    const { chatId, subChatId, assistantMessageId, identityScope } = this.#turn;
    updateSessionRecord(subChatId, { streamId: null });
    updateChatTaskStatus(chatId, taskStatus);
    const { identityKey } = identityScope;
    const facts = { identityKey, chatId, subChatId, assistantMessageId, taskStatus };
    const { eventId } = this.#readers.completions.add(facts);
    this.#turn.readAnswer = undefined;
    this.stream.broadcastStreamComplete({ taskStatus, eventId });
  }

  #getSnapshot(): Omit<StreamingSnapshot, 'pendingInteractions'> {
    const { chatId, subChatId, hostTurnId, assistantMessageId } = this.#turn;
    // First, so that the number stands for everything that is in the snapshot.
    const sequence = this.stream.flush();
    const { parts, currentTextAcc, messageMetadata } = this.#projector.getSnapshot();
    return {
      chatId,
      subChatId,
      turnId: hostTurnId,
      assistantMessageId,
      status: 'streaming',
      sequence,
      parts,
      currentTextAcc,
      messageMetadata,
    };
  }

  #outcome(): [MessageStatus, TaskStatus] {
    const { stopped } = this.#turn;
    if (stopped) return ['cancelled', stopped.taskStatus];
    return this.#hasFailed ? ['failed', 'failed'] : ['completed', 'completed'];
  }
}
