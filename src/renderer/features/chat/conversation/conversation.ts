import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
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
import { buildHistoryRows } from '../rows/build-rows.ts';
import type { Row } from '../rows/row.ts';
import { MessageHistory } from './message-history.ts';
import { RunningAnswer } from './running-answer.ts';
import type { ShownMessage } from './shown-message.ts';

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
  turn?: RunningTurn;
  queue?: TurnInputQueueSnapshot;
  interactions: readonly PendingInteraction[];
  /** Why the last message did not start an answer. */
  startError?: string;
}

interface Deps {
  subChatId: string;
  rpc: Pick<RpcApi, 'agent' | 'chats'>;
  /** Runs the work when the next picture is due. */
  onNextFrame: (work: () => void) => void;
}

/**
 * One conversation as a window shows it: the history as far as it was read, and the answer that is being
 * written. What arrives between two pictures is drawn together.
 */
export class Conversation {
  readonly subChatId: string;
  /** What the rows want to remember while they are out of sight. */
  readonly kept = new Map<string, unknown>();
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  readonly #history: MessageHistory;
  #state: ConversationState = { phase: 'opening', rows: [], interactions: [] };
  #historyRows: readonly Row[] = [];
  #answer: RunningAnswer | undefined;
  /** What happens while the conversation is being read. */
  #waiting: ConversationEvent[] | undefined;
  #isDrawn = true;

  constructor(deps: Deps) {
    this.subChatId = deps.subChatId;
    this.#deps = deps;
    this.#history = new MessageHistory(deps.subChatId, deps.rpc.chats);
  }

  readonly subscribe = (listener: () => void): Dispose => this.#changed.on(listener);

  readonly getState = (): ConversationState => this.#state;

  /** What was asked last. */
  get lastQuestion(): ShownMessage | undefined {
    return this.#history.messages.findLast(({ role }) => role === 'user');
  }

  /** Reads the conversation from the main process, again if it was read before. */
  async open(): Promise<void> {
    const waiting: ConversationEvent[] = [];
    this.#waiting = waiting;
    const { subChatId } = this;
    const { agent } = this.#deps.rpc;
    try {
      // In this order: what the messages do not have yet is in the snapshot or comes as an event.
      const snapshot = await agent.getSnapshot.query({ subChatId });
      const [queue] = await Promise.all([
        agent.getQueueState.query({ subChatId }),
        this.#history.read(),
      ]);
      if (this.#waiting !== waiting) return;
      this.#answer = snapshot ? this.#join(snapshot) : undefined;
      this.#set({
        phase: 'open',
        error: undefined,
        queue,
        interactions: snapshot?.pendingInteractions ?? [],
        turn: snapshot
          ? {
              turnId: snapshot.turnId,
              startedAt: this.lastQuestion?.createdAt.getTime() ?? Date.now(),
            }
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
    if (!this.#history.hasOlder || this.#history.isLoading) return;
    await this.#history.loadOlder();
    this.#drawHistory();
  }

  /** Brings a message into the rows, however old it is. */
  async reveal(messageId: string): Promise<boolean> {
    const isThere = await this.#history.loadUntil(messageId);
    this.#drawHistory();
    return isThere;
  }

  async showOmitted(messageId: string): Promise<void> {
    await this.#history.loadOmitted(messageId);
    this.#drawHistory();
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
    const { parts, currentTextAcc, messageMetadata } = snapshot;
    return new RunningAnswer({
      turnId,
      message: this.#history.take(id) ?? newAnswer(id),
      sequence,
      snapshot: { type: 'message-parts-snapshot', parts, currentTextAcc, messageMetadata },
    });
  }

  /** A turn has several answers when the user adds something to it while it runs. */
  #beginAnswer({ turnId, assistantMessageId, userMessages }: StreamSegmentStart): void {
    const before = this.#answer;
    if (before?.id === assistantMessageId) return;
    if (before) this.#history.append(before.read());
    this.#history.take(assistantMessageId);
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
    // The window was cut off from the main process for a moment.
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
    this.#history.append(this.#answer.read({ taskStatus }));
    this.#answer = undefined;
    this.#set({ turn: undefined, interactions: [] });
    this.#drawHistory();
  }

  #drawHistory(): void {
    this.#historyRows = buildHistoryRows(this.#history.messages);
    this.#draw();
  }

  #draw(): void {
    this.#isDrawn = true;
    const answerRows = this.#answer?.readRows() ?? [];
    this.#set({ rows: [...this.#historyRows, ...answerRows] });
  }

  #set(change: Partial<ConversationState>): void {
    this.#state = { ...this.#state, ...change };
    this.#changed.emit();
  }
}

function newAnswer(id: string): ShownMessage {
  return { id, role: 'assistant', parts: [], metadata: {}, createdAt: new Date() };
}
