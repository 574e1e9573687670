import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { AnswerEvents } from '#renderer/platform/conversation/conversation/answer-events.ts';
import type {
  ConversationEvent,
  ConversationSource,
} from '#renderer/platform/conversation/conversation/conversation-source.ts';
import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

/** One change of what is shown: the parts of an answer, or its end. */
interface Frame {
  answerIndex: number;
  /** Built when it is shown, because all states of a long answer together would fill the memory. */
  getParts: () => readonly MessagePart[];
  isEnd: boolean;
  pauseMs: number;
}

const charactersPerFrame = 40;
const maxFramesPerText = 100;
/** Nobody sees a shorter one. */
const shortestPauseMs = 16;
const pauses = { text: 50, tool: 500, other: 150, end: 900 };
const longestReplayMs = 45_000;

/** Plays a finished conversation as if the agent were working. It continues where it was interrupted. */
export class Replay {
  readonly source: ConversationSource;
  readonly #messages: readonly StoredMessage[];
  readonly #frames: readonly Frame[];
  readonly #subChatId: string;
  readonly #answers: AnswerEvents;
  readonly #events = new Emitter<ConversationEvent>();
  /** The number of frames that were shown. */
  #position = 0;
  /** The answer that is being written. */
  #answerIndex = -1;

  constructor(place: { chatId: string; subChatId: string }, messages: readonly StoredMessage[]) {
    this.#subChatId = place.subChatId;
    this.#answers = new AnswerEvents(place);
    this.#messages = messages;
    this.#frames = createFrames(messages);
    this.source = {
      subChatId: place.subChatId,
      getSnapshot: async () => this.#readAnswer(),
      listMessages: async () => {
        const shown = this.#listShown();
        return {
          messages: shown,
          hasMoreBefore: false,
          oldestSequence: shown[0]?.sequence ?? null,
        };
      },
      getMessage: async (id) => messages.find((message) => message.id === id) ?? null,
      findMessages: async () => [],
      follow: this.#events.on,
    };
  }

  /** Resolves when the whole conversation is shown. Rejects once the signal is aborted. */
  async play(signal: AbortSignal): Promise<void> {
    const total = this.#frames.reduce((sum, { pauseMs }) => sum + pauseMs, 0);
    const speed = Math.max(1, total / longestReplayMs);
    let pauseMs = 0;
    while (this.#position < this.#frames.length) {
      const frame = this.#frames[this.#position]!;
      this.#position += 1;
      pauseMs += frame.pauseMs / speed;
      const isSeen = pauseMs >= shortestPauseMs;
      if (isSeen || frame.isEnd) this.#show(frame);
      if (!isSeen) continue;
      await delay(pauseMs, signal);
      pauseMs = 0;
    }
    this.showRest();
  }

  /** Shows the rest at once. */
  showRest(): void {
    this.#position = this.#frames.length;
    const event = { subChatIds: [this.#subChatId], reason: 'replay' };
    this.#events.emit({ channel: 'chat:messages-invalidated', event });
  }

  #show({ answerIndex, getParts, isEnd }: Frame): void {
    const { id, metadata } = this.#messages[answerIndex]!;
    const answer = { turnId: id, answerId: id, parts: getParts() };
    if (this.#answerIndex !== answerIndex) {
      this.#answerIndex = answerIndex;
      this.#events.emit(this.#answers.start(answer, this.#questionsOf(answerIndex)));
    }
    this.#events.emit(this.#answers.write(answer));
    if (isEnd) this.#events.emit(this.#answers.complete(answer, metadata.taskStatus));
  }

  #questionsOf(answerIndex: number): StoredMessage[] {
    const first = this.#messages.findLastIndex(
      ({ role }, index) => index < answerIndex && role === 'assistant',
    );
    return this.#messages.slice(first + 1, answerIndex);
  }

  #listShown(): StoredMessage[] {
    if (this.#position === this.#frames.length) return [...this.#messages];
    const frame = this.#frames[this.#position - 1];
    return frame ? this.#messages.slice(0, frame.answerIndex + (frame.isEnd ? 1 : 0)) : [];
  }

  #readAnswer(): Awaited<ReturnType<ConversationSource['getSnapshot']>> {
    const frame = this.#frames[this.#position - 1];
    if (!frame || frame.isEnd || this.#position === this.#frames.length) return null;
    const { id } = this.#messages[frame.answerIndex]!;
    return this.#answers.toSnapshot({ turnId: id, answerId: id, parts: frame.getParts() });
  }
}

function createFrames(messages: readonly StoredMessage[]): Frame[] {
  return messages.flatMap(({ role, parts }, answerIndex) => {
    if (role !== 'assistant') return [];
    const frames = parts.flatMap((part, index) =>
      growPart(part).map(({ getPart, pauseMs }) => ({
        answerIndex,
        getParts: () => [...parts.slice(0, index), getPart()],
        isEnd: false,
        pauseMs,
      })),
    );
    return [...frames, { answerIndex, getParts: () => parts, isEnd: true, pauseMs: pauses.end }];
  });
}

/** Returns the states through which a part goes while it is written. */
function growPart(part: MessagePart): { getPart: () => MessagePart; pauseMs: number }[] {
  const complete = { getPart: () => part, pauseMs: pauses.other };
  if (part.type === 'text') {
    const { text } = part;
    const steps = Math.min(Math.ceil(text.length / charactersPerFrame), maxFramesPerText);
    return Array.from({ length: steps }, (_, step) => ({
      getPart: () => ({ ...part, text: cutText(text, ((step + 1) / steps) * text.length) }),
      pauseMs: pauses.text,
    }));
  }
  if (!isToolPart(part)) return [complete];
  const running: MessagePart = {
    ...part,
    state: 'input-available',
    output: undefined,
    errorText: undefined,
  };
  return [{ getPart: () => running, pauseMs: pauses.tool }, complete];
}

/** Returns the beginning of the text, without half a character at its end. */
function cutText(text: string, length: number): string {
  const end = Math.ceil(length);
  const isHalf = /[\uD800-\uDBFF]/.test(text.charAt(end - 1));
  return text.slice(0, isHalf ? end + 1 : end);
}
