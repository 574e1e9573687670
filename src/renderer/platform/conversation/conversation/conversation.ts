import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import type { TurnInputQueueSnapshot } from '#shared/chat-session/turn-queue.ts';
import type {
  StreamChunk,
  StreamComplete,
  StreamingSnapshot,
  StreamRetry,
  StreamSegmentStart,
} from '#shared/chat-session/window-events.ts';
import { buildHistoryRows } from '../rows/build-rows.ts';
import type { Row } from '../rows/row.ts';
import type { ConversationEvent, ConversationSource } from './conversation-source.ts';
import { MessageHistory } from './message-history.ts';
import { RunningAnswer } from './running-answer.ts';
import type { ShownMessage } from './shown-message.ts';

export interface RunningTurn {
  turnId: string;
  /** Milliseconds since the epoch. */
  startedAt: number;
  /** Set while a failed model request is being retried. */
  retry?: StreamRetry;
}

export interface ConversationState {
  phase: 'opening' | 'open' | 'failed';
  /** The error that kept the conversation from loading. */
  error?: unknown;
  rows: readonly Row[];
  turn?: RunningTurn;
  queue?: TurnInputQueueSnapshot;
  interactions: readonly PendingInteraction[];
  /** The reason why the last message failed to start a turn. */
  startError?: string;
}

interface Deps {
  source: ConversationSource;
  /** Schedules `work` for the next animation frame. */
  onNextFrame: (work: () => void) => void;
}

/**
 * Holds the state of one open conversation: the loaded history and the streaming answer. Chunks that arrive
 * within one animation frame cause a single render.
 */
export class Conversation {
  readonly subChatId: string;
  readonly #expanded = new Set<string>();
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  readonly #history: MessageHistory;
  #state: ConversationState = { phase: 'opening', rows: [], interactions: [] };
  #historyRows: readonly Row[] = [];
  /** The rows of the messages that others have written since the running answer began. */
  #laterRows: readonly Row[] = [];
  #answer: RunningAnswer | undefined;
  /** Buffers the events that arrive while the conversation is loading. */
  #waiting: ConversationEvent[] | undefined;
  #isDrawn = true;

  constructor(deps: Deps) {
    this.subChatId = deps.source.subChatId;
    this.#deps = deps;
    this.#history = new MessageHistory(deps.source);
  }

  readonly subscribe = (listener: () => void): Dispose => this.#changed.on(listener);

  readonly getState = (): ConversationState => this.#state;

  /** Returns the last user message. */
  get lastQuestion(): ShownMessage | undefined {
    return this.#history.messages.findLast(({ role }) => role === 'user');
  }

  /** Returns the id of the last finished answer. */
  get lastAnswerId(): string | undefined {
    return this.#history.messages.findLast(
      ({ id, role }) => role === 'assistant' && id !== this.#answer?.id,
    )?.id;
  }

  /** Returns the messages that "Try again" would replace. */
  get lastAnswers(): readonly ShownMessage[] {
    const { messages } = this.#history;
    return messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
  }

  isExpanded(key: string): boolean {
    return this.#expanded.has(key);
  }

  setExpanded(key: string, isExpanded: boolean): void {
    if (isExpanded) this.#expanded.add(key);
    else this.#expanded.delete(key);
    this.#changed.emit();
  }

  /** Loads or reloads the conversation. */
  async open(): Promise<void> {
    const waiting: ConversationEvent[] = [];
    this.#waiting = waiting;
    const { source } = this.#deps;
    try {
      // The snapshot is read first, so anything missing from the messages is in it or arrives as an event.
      const snapshot = await source.getSnapshot();
      const [queue, interactions] = await Promise.all([
        source.queue?.get(),
        // A background command can ask when no turn is running.
        source.interactions?.list() ?? [],
        this.#history.read(),
      ]);
      if (this.#waiting !== waiting) return;
      this.#answer = snapshot ? this.#join(snapshot) : undefined;
      this.#set({
        phase: 'open',
        error: undefined,
        queue,
        interactions,
        // The question can be much older than the turn, if it is asked again.
        turn: this.#answer && {
          turnId: this.#answer.turnId,
          startedAt: this.#answer.startedAt,
        },
      });
    } catch (error) {
      if (this.#waiting !== waiting) return;
      this.#set({ phase: 'failed', error });
    }
    this.#waiting = undefined;
    for (const event of waiting) this.receive(event);
    this.#drawHistory();
  }

  async loadOlder(): Promise<void> {
    if (!this.#history.hasOlder || this.#history.isLoading) return;
    await this.#history.loadOlder();
    this.#drawHistory();
  }

  /** Loads older pages until the message has rows. Returns false if it no longer exists. */
  async reveal(messageId: string): Promise<boolean> {
    const isThere = await this.#history.loadUntil(messageId);
    this.#drawHistory();
    return isThere;
  }

  async showOmitted(messageId: string): Promise<void> {
    await this.#history.loadOmitted(messageId);
    this.#drawHistory();
  }

  /** Applies an event. Events of other conversations are ignored. */
  receive(received: ConversationEvent): void {
    const { event } = received;
    const subChatIds = 'subChatIds' in event ? event.subChatIds : [event.subChatId];
    if (!subChatIds.includes(this.subChatId)) return;
    if (this.#waiting) {
      this.#waiting.push(received);
      return;
    }
    switch (received.channel) {
      case 'chat:stream-segment-start':
        return this.#beginAnswer(received.event);
      case 'chat:stream-chunk':
        return this.#write(received.event);
      case 'chat:stream-complete':
        return this.#endTurn(received.event);
      case 'chat:stream-error':
        return this.#set({ turn: undefined, startError: received.event.error });
      case 'chat:stream-retry': {
        const { turn } = this.#state;
        return this.#set({ turn: turn && { ...turn, retry: received.event } });
      }
      case 'chat:queue-changed': {
        const isOld = received.event.queueVersion < (this.#state.queue?.queueVersion ?? 0);
        if (!isOld) this.#set({ queue: received.event });
        return;
      }
      case 'chat:interactions-changed':
        return this.#set({ interactions: received.event.pendingInteractions });
      case 'chat:messages-invalidated':
        return void this.open();
      case 'chat:title-updated':
      case 'chat:steer-presentation':
      case 'models:refresh-requested':
        return;
    }
  }

  #join(snapshot: StreamingSnapshot): RunningAnswer {
    const { turnId, assistantMessageId: id, sequence } = snapshot;
    const { parts, currentTextAcc, messageMetadata } = snapshot;
    return new RunningAnswer({
      turnId,
      message: this.#history.messages.find((message) => message.id === id) ?? newAnswer(id),
      sequence,
      snapshot: { type: 'message-parts-snapshot', parts, currentTextAcc, messageMetadata },
    });
  }

  /** Starts a new answer. A turn has several when the user steers it while it runs. */
  #beginAnswer({ turnId, assistantMessageId, userMessages }: StreamSegmentStart): void {
    const before = this.#answer;
    if (before?.id === assistantMessageId) return;
    if (before) this.#history.settle(before.read());
    this.#history.remove(assistantMessageId);
    this.#history.append(
      ...userMessages.map(({ metadata = {}, createdAt, ...message }) => ({
        ...message,
        metadata,
        createdAt: new Date(createdAt),
      })),
    );
    const isSameTurn = before?.turnId === turnId;
    this.#answer = new RunningAnswer({
      turnId,
      message: newAnswer(assistantMessageId),
      sequence: isSameTurn ? before.sequence : 0,
    });
    if (!isSameTurn) this.#set({ turn: { turnId, startedAt: Date.now() }, startError: undefined });
    this.#drawHistory();
  }

  #write(chunk: StreamChunk): void {
    if (this.#answer?.turnId !== chunk.turnId) return;
    const result = this.#answer.write(chunk);
    // Chunks were lost while the window was disconnected from the main process.
    if (result === 'gap') void this.open();
    if (result !== 'written') return;
    const { turn } = this.#state;
    if (turn?.retry) this.#set({ turn: { ...turn, retry: undefined } });
    if (!this.#isDrawn) return;
    this.#isDrawn = false;
    this.#deps.onNextFrame(() => {
      if (!this.#isDrawn) this.#draw();
    });
  }

  #endTurn({ turnId, taskStatus }: StreamComplete): void {
    if (this.#answer?.turnId !== turnId) return;
    this.#history.settle(this.#answer.read({ taskStatus }));
    this.#answer = undefined;
    this.#set({ turn: undefined });
    this.#drawHistory();
  }

  #drawHistory(): void {
    // The history may hold the beginning of the running answer, which has rows of its own.
    const { messages } = this.#history;
    const place = messages.findIndex(({ id }) => id === this.#answer?.id);
    this.#historyRows = buildHistoryRows(place === -1 ? messages : messages.slice(0, place));
    this.#laterRows = place === -1 ? [] : buildHistoryRows(messages.slice(place + 1));
    this.#draw();
  }

  #draw(): void {
    this.#isDrawn = true;
    const answerRows = this.#answer?.readRows() ?? [];
    this.#set({ rows: [...this.#historyRows, ...answerRows, ...this.#laterRows] });
  }

  #set(change: Partial<ConversationState>): void {
    this.#state = { ...this.#state, ...change };
    this.#changed.emit();
  }
}

function newAnswer(id: string): ShownMessage {
  return { id, role: 'assistant', parts: [], metadata: {}, createdAt: new Date() };
}
