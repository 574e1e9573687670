import { AnswerEvents } from '#renderer/platform/conversation/conversation/answer-events.ts';
import type { ConversationEvent } from '#renderer/platform/conversation/conversation/conversation-source.ts';
import type { StreamingSnapshot } from '#shared/chat-session/window-events.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { answerIdOf, questionIdOf, type Transcript } from './transcript.ts';

/** Describes how one transcript of a task leads to the next, as events of its conversation. */
export class TranscriptEvents {
  readonly #answers: AnswerEvents;
  readonly #invalidated: ConversationEvent;
  /** The turn of a message that is shown, but of which the task has not told yet. */
  #pendingTurnId: string | undefined;

  constructor(taskId: string) {
    this.#answers = new AnswerEvents({ chatId: taskId, subChatId: taskId });
    this.#invalidated = {
      channel: 'chat:messages-invalidated',
      event: { subChatIds: [taskId], reason: 'log' },
    };
  }

  /** Shows a message while it is being delivered. The service names a turn after its message. */
  startPending(turnId: string, parts: readonly UserMessagePart[]): ConversationEvent {
    this.#pendingTurnId = turnId;
    const question = { id: questionIdOf(turnId), parts: [...parts], createdAt: new Date() };
    return this.#answers.start({ turnId, answerId: answerIdOf(turnId) }, [question]);
  }

  /** Takes back a message that the task has not taken. Returns undefined if it is not shown as its next turn. */
  cancelPending(turnId: string): ConversationEvent | undefined {
    if (this.#pendingTurnId !== turnId) return undefined;
    this.#pendingTurnId = undefined;
    return this.#invalidated;
  }

  describe(before: Transcript, after: Transcript): ConversationEvent[] {
    const events = [...this.#listChanges(before, after)];
    if (before.messages.length < after.messages.length) this.#pendingTurnId = undefined;
    return events;
  }

  toSnapshot({ running, interactions }: Transcript): StreamingSnapshot | null {
    return running ? this.#answers.toSnapshot(toAnswer(running), [...interactions]) : null;
  }

  *#listChanges(before: Transcript, after: Transcript): Generator<ConversationEvent> {
    const old = before.running;
    const now = after.running;
    const isSameTurn = old?.turnId === now?.turnId;
    const ended = isSameTurn ? undefined : after.messages.find(({ id }) => id === old?.answer.id);
    const question = isSameTurn ? undefined : now && after.messages.at(-1);
    const expected = [...before.messages, ended, question].filter(Boolean);
    const isContinued =
      expected.length === after.messages.length &&
      expected.every((message, index) => message === after.messages[index]) &&
      (isSameTurn || !old || ended !== undefined) &&
      (isSameTurn ||
        !now ||
        this.#pendingTurnId === undefined ||
        this.#pendingTurnId === now.turnId);
    if (!isContinued) return yield this.#invalidated;
    if (old && ended) {
      const { parts } = ended;
      if (parts !== old.answer.parts) yield this.#answers.write({ ...toAnswer(old), parts });
      yield this.#answers.complete(toAnswer(old), ended.metadata.taskStatus);
    }
    if (now && !isSameTurn) {
      yield this.#answers.start(toAnswer(now), question ? [question] : []);
    }
    if (now && now.answer.parts !== (isSameTurn ? old?.answer.parts : undefined)) {
      yield this.#answers.write(toAnswer(now));
    }
  }
}

function toAnswer({ turnId, answer }: NonNullable<Transcript['running']>) {
  return { turnId, answerId: answer.id, parts: answer.parts };
}
