import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import type { TurnInputQueueSnapshot } from '#shared/chat-session/turn-queue.ts';
import type {
  ChatWindowPayloads,
  StreamChunk,
  StreamComplete,
  StreamingSnapshot,
  StreamRetry,
  StreamSegmentStart,
} from '#shared/chat-session/window-events.ts';
import type { ChatRpc, HistoryMessage } from '../chat-procedures.ts';
import { buildAnswerRows, buildHistoryRows } from '../rows/build-rows.ts';
import type { Row } from '../rows/row.ts';
import { RunningAnswer } from './running-answer.ts';

/** What the main process tells of conversations. */
export type ConversationEvent = {
  [Channel in keyof ChatWindowPayloads]: { channel: Channel; event: ChatWindowPayloads[Channel] };
}[keyof ChatWindowPayloads];

export interface RunningTurn {
  turnId: string;
  /** Milliseconds. */
  startedAt: number;
  /** The model did not answer and is asked again. */
  retry?: StreamRetry;
}

export interface ConversationState {
  phase: 'opening' | 'open' | 'failed';
  /** Why it could not be opened. */
  error?: unknown;
  rows: readonly Row[];
  hasOlder: boolean;
  turn?: RunningTurn;
  queue?: TurnInputQueueSnapshot;
  interactions: readonly PendingInteraction[];
  /** Why the last message did not start an answer. */
  startError?: string;
}

interface Parts {
  subChatId: string;
  rpc: Pick<ChatRpc, 'agent' | 'chats'>;
  /** Runs the work when the next picture is due. */
  onNextFrame: (work: () => void) => void;
}

const pageSize = 80;
const maxPageSize = 200;

/**
 * One conversation as a window shows it: the history as far as it was read, and the answer that is being
 * written. What arrives between two pictures is drawn together.
 */
export class Conversation {
  readonly subChatId: string;
  readonly #parts: Parts;
  readonly #changed = new Emitter();
  #state: ConversationState = { phase: 'opening', rows: [], hasOlder: false, interactions: [] };
  #history: readonly HistoryMessage[] = [];
  #historyRows: readonly Row[] = [];
  #answer: RunningAnswer | undefined;
  #oldestSequence: number | undefined;
  /** What happens while the conversation is being read. */
  #waiting: ConversationEvent[] | undefined;
  #isDrawn = true;
  #isLoadingOlder = false;

  constructor(parts: Parts) {
    this.subChatId = parts.subChatId;
    this.#parts = parts;
  }

  readonly subscribe = (listener: () => void): Dispose => this.#changed.on(listener);

  readonly getState = (): ConversationState => this.#state;

  /** Without the answer that is being written. */
  get history(): readonly HistoryMessage[] {
    return this.#history;
  }

  /** Reads the conversation from the main process, again if it was read before. */
  async open(): Promise<void> {
    const waiting: ConversationEvent[] = [];
    this.#waiting = waiting;
    const { subChatId } = this;
    const { agent, chats } = this.#parts.rpc;
    const limit = Math.min(Math.max(pageSize, this.#history.length), maxPageSize);
    try {
      // In this order: what the messages do not have yet is in the snapshot or comes as an event.
      const snapshot = await agent.getSnapshot.query({ subChatId });
      const [page, queue] = await Promise.all([
        chats.listMessages.query({ subChatId, limit }),
        agent.getQueueState.query({ subChatId }),
      ]);
      if (this.#waiting !== waiting) return;
      this.#history = page.messages;
      this.#oldestSequence = page.oldestSequence ?? undefined;
      this.#answer = snapshot ? this.#join(snapshot) : undefined;
      this.#set({
        phase: 'open',
        error: undefined,
        hasOlder: page.hasMoreBefore,
        queue,
        interactions: snapshot?.pendingInteractions ?? [],
        turn: snapshot
          ? { turnId: snapshot.turnId, startedAt: this.#history.at(-1)?.createdAt.getTime() ?? Date.now() }
          : undefined,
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
    if (this.#isLoadingOlder || !this.#state.hasOlder) return;
    this.#isLoadingOlder = true;
    const { subChatId } = this;
    const beforeSequence = this.#oldestSequence;
    try {
      const { chats } = this.#parts.rpc;
      const page = await chats.listMessages.query({ subChatId, limit: pageSize, beforeSequence });
      if (this.#oldestSequence !== beforeSequence) return;
      this.#oldestSequence = page.oldestSequence ?? beforeSequence;
      this.#history = [...page.messages, ...this.#history];
      this.#set({ hasOlder: page.hasMoreBefore });
      this.#drawHistory();
    } finally {
      this.#isLoadingOlder = false;
    }
  }

  /** Events of other conversations pass by. */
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
        return;
    }
  }

  #join(snapshot: StreamingSnapshot): RunningAnswer {
    const { turnId, assistantMessageId: id, sequence } = snapshot;
    const message = this.#history.find((stored) => stored.id === id) ?? newAnswer(id);
    this.#history = this.#history.filter((stored) => stored.id !== id);
    const { parts, currentTextAcc, messageMetadata } = snapshot;
    return new RunningAnswer({
      turnId,
      message,
      sequence,
      snapshot: { type: 'message-parts-snapshot', parts, currentTextAcc, messageMetadata },
    });
  }

  /** A turn has several answers when the user adds something to it while it runs. */
  #beginAnswer({ turnId, assistantMessageId, userMessages }: StreamSegmentStart): void {
    const before = this.#answer;
    const isSameTurn = before?.turnId === turnId;
    const added = userMessages.map(
      ({ metadata = {}, createdAt, ...message }): HistoryMessage => ({
        ...message,
        metadata,
        createdAt: new Date(createdAt),
      }),
    );
    const replaced = new Set([assistantMessageId, ...added.map(({ id }) => id)]);
    const kept = before ? [...this.#history, before.read()] : this.#history;
    this.#history = [...kept.filter(({ id }) => !replaced.has(id)), ...added];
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
    // The window was cut off from the main process for a moment.
    if (result === 'gap') void this.open();
    if (result !== 'written') return;
    const { turn } = this.#state;
    if (turn?.retry) this.#set({ turn: { ...turn, retry: undefined } });
    if (!this.#isDrawn) return;
    this.#isDrawn = false;
    this.#parts.onNextFrame(() => {
      if (!this.#isDrawn) this.#draw();
    });
  }

  #endTurn({ turnId, taskStatus }: StreamComplete): void {
    if (this.#answer?.turnId !== turnId) return;
    this.#history = [...this.#history, this.#answer.read({ taskStatus })];
    this.#answer = undefined;
    this.#set({ turn: undefined, interactions: [] });
    this.#drawHistory();
  }

  #drawHistory(): void {
    this.#historyRows = buildHistoryRows(this.#history);
    this.#draw();
  }

  #draw(): void {
    this.#isDrawn = true;
    if (!this.#answer) return this.#set({ rows: this.#historyRows });
    const shown = this.#state.rows.slice(this.#historyRows.length);
    const answerRows = buildAnswerRows(this.#answer.read(), shown);
    this.#set({ rows: [...this.#historyRows, ...answerRows] });
  }

  #set(change: Partial<ConversationState>): void {
    this.#state = { ...this.#state, ...change };
    this.#changed.emit();
  }
}

function newAnswer(id: string): HistoryMessage {
  return { id, role: 'assistant', parts: [], metadata: {}, createdAt: new Date() };
}
