import { randomUUID } from 'node:crypto';
import type { ModelCatalogService } from '#main/lib/agent-engines/models/model-catalog-service.ts';
import { updateChatTaskStatus } from '#main/lib/data/chats/chat-records.ts';
import { t } from '#main/lib/desktop/language.ts';
import { recordCommittedTurnArtifactPresentation } from '#main/lib/files/artifacts/turn-presentation.ts';
import type {
  StreamingSnapshot,
  StreamStartUserMessage,
} from '#shared/chat-session/window-events.ts';
import type { ApiError } from '#shared/messages/api-error.ts';
import type { MessageStatus, TaskStatus } from '#shared/messages/message.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { IdentityCompletions } from '../fan-out/identity-completions.ts';
import { TurnStream } from '../fan-out/turn-stream.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import {
  SessionMessageTurnProjector,
  type TurnProjectorDependencies,
} from '../projection/turn-projector.ts';
import { clearUnknownFailureStreak, recordTurnFailure } from '../recovery/failure-streak.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import { updateSessionRecord } from './session-record.ts';

export interface AnswerReaders extends TurnProjectorDependencies {
  windows: Pick<ChatWindowBroadcast, 'broadcastToAllWindows'>;
  completions: Pick<IdentityCompletions, 'add'>;
  catalog: Pick<ModelCatalogService, 'refreshDevizOvevModelsInBackground'>;
}

/** The assistant's message of a turn while it is written: into the database and to the windows. */
export class TurnAnswer {
  readonly stream: TurnStream;
  readonly #turn: RunningTurn;
  readonly #readers: AnswerReaders;
  #projector: SessionMessageTurnProjector;
  #failure: ApiError | undefined;

  constructor(turn: RunningTurn, readers: AnswerReaders) {
    this.#turn = turn;
    this.#readers = readers;
    const { chatId, subChatId, hostTurnId: turnId } = turn;
    this.stream = new TurnStream({
      turn: {
        chatId,
        subChatId,
        turnId,
        get assistantMessageId() {
          return turn.assistantMessageId;
        },
      },
      windows: readers.windows,
    });
    this.#projector = this.#createProjector();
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

  /** A message has joined the turn. What was said before it stays, and a new message of the agent begins. */
  continueAfter(question: StreamStartUserMessage): void {
    this.write([{ type: 'finish' }]);
    this.stream.flush();
    this.#settleMessage('completed', 'completed');
    this.#turn.assistantMessageId = randomUUID();
    this.#projector = this.#createProjector();
    this.begin([question]);
  }

  write(events: readonly SessionEvent[]): void {
    for (const event of events) {
      if (event.type === 'api-error') this.#failure = event;
      this.#turn.hasFailed ||= this.#failure !== undefined || event.type === 'error';
      if (event.type !== 'artifact-link-available') this.#projector.project(event);
      else if (!this.#projector.commitArtifactLinkForDelivery(event)) continue;
      this.stream.push(event);
    }
  }

  /** Stores the message as it stays, then tells the windows. */
  end(): void {
    const [status, taskStatus] = this.#outcome();
    this.#settleMessage(status, taskStatus);
    const { chatId, subChatId } = this.#turn;
    updateSessionRecord(subChatId, { streamId: null });
    this.#judgeSession(subChatId);
    updateChatTaskStatus(chatId, taskStatus);
    this.#announceEnd(taskStatus);
  }

  /** For a message that cannot be stored. Open windows keep it, others will find it interrupted. */
  endUnstored(): void {
    this.stream.push({ type: 'error', errorText: t('chatSession.answerNotStored') });
    this.#announceEnd('failed');
  }

  #announceEnd(taskStatus: TaskStatus): void {
    const { chatId, subChatId, assistantMessageId, identityScope } = this.#turn;
    const { identityKey } = identityScope;
    const facts = { identityKey, chatId, subChatId, assistantMessageId, taskStatus };
    const { eventId } = this.#readers.completions.add(facts);
    this.#turn.readAnswer = undefined;
    this.stream.broadcastStreamComplete({ taskStatus, eventId });
  }

  #settleMessage(status: MessageStatus, taskStatus: TaskStatus): void {
    this.#projector.flushAssistantSnapshot(status, taskStatus);
    const { chatId, subChatId, assistantMessageId } = this.#turn;
    const { parts } = this.#projector.getSnapshot();
    recordCommittedTurnArtifactPresentation({ chatId, subChatId, assistantMessageId, parts });
  }

  /**
   * A session that makes every turn fail is left; the next turn begins with another one. A model that is gone
   * means that our list of them is old.
   */
  #judgeSession(subChatId: string): void {
    if (this.#failure?.failureKind === 'model-not-found') {
      this.#readers.catalog.refreshDevizOvevModelsInBackground({ reason: 'invalid-model-error' });
    }
    const isAtFault = this.#failure && recordTurnFailure(subChatId, this.#failure);
    if (isAtFault) updateSessionRecord(subChatId, { sessionId: null });
    if (isAtFault || !this.#turn.hasFailed) clearUnknownFailureStreak(subChatId);
  }

  #createProjector(): SessionMessageTurnProjector {
    const { chatId, subChatId, hostTurnId, assistantMessageId, identityScope } = this.#turn;
    return new SessionMessageTurnProjector(
      { chatId, subChatId, assistantMessageId, identityScope, presentationId: hostTurnId },
      this.#readers,
    );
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
    const { stopped, hasFailed } = this.#turn;
    if (stopped) return ['cancelled', stopped.taskStatus];
    return hasFailed ? ['failed', 'failed'] : ['completed', 'completed'];
  }
}
